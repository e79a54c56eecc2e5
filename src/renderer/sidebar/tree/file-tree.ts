import { afterRenderEffect, Component, computed, ElementRef, inject, signal, viewChild } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { MENU } from '../../ui/overlays/menu.ts';
import { SIDEBAR } from '../../ui/layout/sidebar.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { VirtualRows } from '../../ui/behaviour/virtual-rows.ts';
import { FileTreeModel, rowPathOf } from './file-tree-model.ts';
import { NotesBeside } from './notes-beside.ts';
import { RowMenu } from './row-menu.ts';
import { TreeCursor } from './tree-cursor.ts';
import { TreeDrag } from './tree-drag.ts';
import { TreeEditing } from './tree-editing.ts';
import { TreeKeyboard } from './tree-keyboard.ts';
import { TreeMarks } from './tree-marks.ts';
import { TreeRowView } from './tree-row.ts';
import type { TreeRow } from '../../parts/files/tree-rows.ts';

/** The workspace's files, and above them the person's favorites. */
@Component({
  selector: 'cvl-file-tree',
  imports: [Icon, MENU, NotesBeside, RowMenu, SIDEBAR, Tooltip, TreeRowView, VirtualRows],
  host: {
    class: 'cvl-file-tree cvl-scroll',
    '[attr.data-lines]': 'settings.sidebarFolderLines() || null',
    '[attr.data-drop]': 'drag.target() === "" || null',
    '(dragover)': 'drag.over(rowOf($event), $event)',
    '(dragleave)': 'drag.leave($event)',
    '(drop)': 'drag.drop(rowOf($event), $event)',
  },
  template: `
    @if (model.favoriteNodes().length) {
      <div role="group" aria-label="Favorites" [cvlContextMenu]="menu">
        <div cvlSidebarSection aria-hidden="true">Favorites</div>
        @for (row of model.favoriteNodes(); track row.path) {
          <button
            cvlSidebarRow
            type="button"
            [attr.data-path]="row.path"
            [active]="row.path === model.openPath()"
            (click)="open(row, $event)"
            (contextmenu)="pointed.set(row)"
          >
            <cvl-icon name="lucideStar" size="14" />
            @if (marks.unreadMark(row); as mark) {
              <i class="cvl-unread" role="img" [cvlTooltip]="mark.tooltip" [style.--agent]="mark.tint"></i>
            }
            <span class="cvl-label" cvlTooltipWhenCut [cvlTooltip]="row.name">{{ row.name }}</span>
          </button>
        }
      </div>
      <hr />
    }
    @if (cursor.lines().length) {
      <div
        #list="cvlVirtualRows"
        role="tree"
        aria-label="Files"
        rowHeight="28"
        [cvlVirtualRows]="cursor.lines().length"
        [kept]="kept()"
        [cvlContextMenu]="menu"
        (keydown)="keyboard.press($event, list.rowsInView())"
      >
        @for (line of list.shownOf(cursor.lines()); track line.item.path) {
          @let index = line.index;
          @let row = line.item;
          @let isNamed = row.path === cursor.namedPath();
          <div
            cvlSidebarRow
            role="treeitem"
            [cvlTreeRow]="row"
            [naming]="isNamed ? cursor.draft() : null"
            [style.top.px]="list.topOf(index)"
            [active]="row.path === model.activePath()"
            [depth]="row.depth"
            [tabindex]="row.path === cursor.row()?.path ? 0 : -1"
            [draggable]="!isNamed"
            [attr.data-path]="row.path"
            [attr.data-dragged]="row.path === drag.dragged()?.path || null"
            [attr.data-drop]="row.path === drag.target() || null"
            [attr.aria-level]="row.depth + 1"
            [attr.aria-posinset]="row.place"
            [attr.aria-setsize]="row.of"
            [attr.aria-expanded]="row.kind === 'directory' ? !row.collapsed : null"
            (focus)="cursor.goTo(row.path)"
            (click)="onClick(row, $event)"
            (auxclick)="$event.button === 1 && ui.openInNewTab(row.path)"
            (contextmenu)="isNamed ? $event.stopPropagation() : pointed.set(row)"
            (dragstart)="drag.start(row, $event)"
            (dragend)="drag.end()"
          ></div>
        }
      </div>
    } @else {
      <p class="px-1.5 text-meta text-muted-foreground">No files yet. Add one with the New page button above.</p>
      @defer (when engine.ready()) {
        <cvl-notes-beside />
      }
    }
    <ng-template #menu>
      @if (pointed(); as row) {
        <cvl-row-menu [row]="row" />
      }
    </ng-template>
  `,
})
export class FileTree {
  protected readonly engine = inject(EngineService);
  protected readonly model = inject(FileTreeModel);
  protected readonly cursor = inject(TreeCursor);
  protected readonly marks = inject(TreeMarks);
  protected readonly drag = inject(TreeDrag);
  protected readonly keyboard = inject(TreeKeyboard);
  protected readonly settings = inject(SettingsService);
  protected readonly ui = inject(UiStateService);
  readonly #editing = inject(TreeEditing);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly list = viewChild(VirtualRows);

  /** The row that the menu is about. */
  protected readonly pointed = signal<TreeRow | null>(null);
  /** Rows that must not go while they have the focus, take a name or are in the person's hand. */
  protected readonly kept = computed(() => [
    this.cursor.index(),
    ...[this.cursor.namedPath(), this.cursor.wanted()?.path, this.drag.dragged()?.path].map((path) =>
      this.cursor.indexOf(path),
    ),
  ]);

  constructor() {
    afterRenderEffect(() => {
      const [wanted, list] = [this.cursor.wanted(), this.list()];
      const index = this.cursor.indexOf(wanted?.path);
      if (!wanted || !list || index < 0) return;
      if (!list.isNear(index)) {
        list.reveal(index, { centred: true });
        // Drawing its neighbours around it would take the focus from the row again, so they come first.
        if (list.isNear(index)) return;
      }
      if (wanted.centred) list.reveal(index, wanted);
      else this.#host.querySelector<HTMLElement>(`[role=treeitem][data-path="${CSS.escape(wanted.path)}"]`)?.focus();
      this.cursor.wanted.set(null);
    });
  }

  revealOpenPage(): void {
    const path = rowPathOf(this.model.openPath());
    if (path === null) return;
    this.model.expandAncestorsOf(path);
    this.cursor.focus(path, { centred: true });
  }

  renameOpenPage(): void {
    const path = this.model.openPath();
    if (path !== null) this.#editing.startRename({ path });
  }

  protected rowOf({ target }: Event): TreeRow | undefined {
    const path = (target as Element).closest('[data-path]')?.getAttribute('data-path');
    return [...this.cursor.lines(), ...this.model.favoriteNodes()].find((row) => row.path === path);
  }

  protected open({ path }: TreeRow, { metaKey, ctrlKey }: MouseEvent): void {
    void (metaKey || ctrlKey ? this.ui.openInNewTab(path) : this.ui.open(path));
  }

  protected onClick(row: TreeRow, event: MouseEvent): void {
    if (row.path === this.cursor.namedPath()) return;
    const isOnChevron = (event.target as Element).closest('.cvl-chevron');
    if (row.kind === 'directory' && isOnChevron) this.model.toggleFolder(row.path);
    else this.open(row, event);
  }
}
