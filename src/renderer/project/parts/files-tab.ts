/*
 * Lists the files of a project as one flat run of rows, where subfolders fold open and shut, and
 * previews a chosen file below. The rows are computed from the project's files and the set of
 * opened groups, so toggling a group is enough to rebuild them. Flat rows of one fixed height are
 * what lets the virtual list place each by its index. Documents open in their own screen, while
 * other files only set the selection that the viewer shows.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { isDocumentPath, type ProjectDetail, type ProjectFile } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { FileViewerComponent } from '../../parts/viewer/file-viewer.ts';
import { toggled } from '../../ui/behaviour/toggled.ts';
import { VirtualRows } from '../../ui/behaviour/virtual-rows.ts';
import { Button } from '../../ui/controls/button.ts';
import { RelativeTimePipe } from '../../ui/format/time-pipes.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { projectFileFace, projectFileGroups } from '../project-groups.ts';

/** A file, or a subfolder with how many it holds. */
interface Row {
  /**
   * The path for a file and the group's id for a subfolder. The list tracks rows by it, so it must
   * be unique.
   */
  key: string;
  title: string;
  icon: string;
  color?: string | undefined;
  /**
   * Its presence decides how the row is drawn: with a file it is an entry to open, without one a
   * button that folds.
   */
  file?: ProjectFile;
  nested?: boolean;
  /**
   * The full number of files in the subfolder, the same whether it is open or shut.
   */
  count?: number;
}

/** What lies in the project's folder, with a look at what has no screen of its own. */
@Component({
  selector: 'cvl-project-files-tab',
  imports: [Button, FileViewerComponent, Icon, Panel, RelativeTimePipe, VirtualRows],
  host: { class: 'cvl-project-part' },
  template: `
    <div cvlPanel="flush" role="group" aria-label="Files">
      <div #list="cvlVirtualRows" [cvlVirtualRows]="rows().length" rowHeight="36">
        @for (line of list.shownOf(rows()); track line.item.key) {
          @let row = line.item;
          @if (row.file; as file) {
            <article
              class="cvl-item cvl-project-row"
              [attr.aria-label]="row.title"
              [attr.data-nested]="row.nested || null"
              [attr.data-chosen]="file.path === selected() ? '' : null"
              [style.top.px]="list.topOf(line.index)"
            >
              <cvl-icon [name]="row.icon" size="14" [style.color]="row.color" />
              <button class="cvl-opener cvl-label" (click)="open(file)">{{ row.title }}</button>
              <span class="cvl-meta num">{{ file.modifiedAt | relativeTime }}</span>
              <button cvlButton variant="ghost" size="sm" edge="end" (click)="reveal(file)">Reveal in Finder</button>
            </article>
          } @else {
            <button
              class="cvl-item cvl-project-row"
              [attr.aria-expanded]="opened().has(row.key)"
              [style.top.px]="list.topOf(line.index)"
              (click)="toggle(row.key)"
            >
              <cvl-icon [name]="opened().has(row.key) ? 'lucideChevronDown' : 'lucideChevronRight'" size="12" />
              <cvl-icon [name]="row.icon" size="14" />
              <span class="cvl-label">{{ row.title }}</span>
              <span class="cvl-meta num">{{ row.count }}</span>
            </button>
          }
        }
      </div>
      @if (!rows().length) {
        <p class="cvl-meta p-3">No files yet.</p>
      }
    </div>
    @if (selected(); as path) {
      <section cvlPanel="flush" class="h-112" [attr.aria-label]="faceOf(path).title">
        <cvl-file-viewer [path]="path" />
      </section>
    }
  `,
})
export class ProjectFilesTabComponent {
  readonly detail = input.required<ProjectDetail>();

  readonly #ui = inject(UiStateService);
  readonly #bridge = inject(BRIDGE);
  /** The file that is looked at below the list. */
  protected readonly selected = signal<string | null>(null);
  /**
   * Holds ids of groups. It starts empty, so every subfolder is shut at first.
   */
  protected readonly opened = signal<ReadonlySet<string>>(new Set());
  protected readonly faceOf = projectFileFace;

  protected readonly rows = computed(() =>
    projectFileGroups(this.detail().files).flatMap(({ id, label, files }): Row[] => {
      // A group without a label holds files that stand directly in the list, without a folder row
      // above them.
      if (!label) return files.map(rowOf);
      // An empty subfolder gets no row.
      if (!files.length) return [];
      const group = { key: id, title: label, icon: 'lucideFolder', count: files.length };
      // A subfolder with 3 files gives 1 row while shut and 4 when open, its own row first.
      return [group, ...(this.opened().has(id) ? files.map((file) => ({ ...rowOf(file), nested: true })) : [])];
    }),
  );

  protected toggle(group: string): void {
    this.opened.update((groups) => toggled(groups, group, !groups.has(group)));
  }

  protected open({ path }: ProjectFile): void {
    // A document leaves the selection alone, so an earlier preview is still set afterwards.
    if (isDocumentPath(path)) void this.#ui.open(path);
    else this.selected.set(path);
  }

  protected reveal({ path }: ProjectFile): void {
    void this.#bridge.revealInFinder(path);
  }
}

/**
 * Declared after the class, which works because it is called only when `rows` is computed, long
 * after the module has loaded.
 */
const rowOf = (file: ProjectFile): Row => ({ key: file.path, file, ...projectFileFace(file.path) });
