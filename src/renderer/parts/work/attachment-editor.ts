import { booleanAttribute, Component, computed, inject, input, output, signal } from '@angular/core';
import { classifyFile } from '@corvelane/protocol';
import { taskAttachmentOriginalName } from '@corvelane/protocol/model/work/owned-attachments';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { acceptDrop, bringsFiles, leavesElement, takeChosen } from '../../ui/behaviour/outside-files.ts';
import { Button } from '../../ui/controls/button.ts';
import { documentTitle, fileKindColor, fileKindLabel, nodeIcon } from '../../ui/format/files.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';

export type AttachmentRemoval = { kind: 'attachment' | 'source'; path: string } | { kind: 'upload'; file: File };

/** The files of a task, a step or a project, in the three states they can be in. */
export interface FormFiles {
  /** Kept, by their workspace paths. */
  readonly attachments: readonly string[];
  /** To be copied from elsewhere in the workspace. */
  readonly attachmentSources: readonly string[];
  /** Brought from this computer. */
  readonly uploads: readonly File[];
}

/** A file picked again takes the place of the earlier one. */
export const withUploads = (files: FormFiles, added: readonly File[]): FormFiles => ({
  ...files,
  uploads: [...files.uploads.filter(({ name }) => !added.some((file) => file.name === name)), ...added],
});

export function withoutFile(files: FormFiles, removal: AttachmentRemoval): FormFiles {
  if (removal.kind === 'upload') return { ...files, uploads: files.uploads.filter((file) => file !== removal.file) };
  const list = removal.kind === 'attachment' ? 'attachments' : 'attachmentSources';
  return { ...files, [list]: files[list].filter((path) => path !== removal.path) };
}

/** Shows them and reports what is picked, dropped or removed; the form keeps the lists and saves them. */
@Component({
  selector: 'cvl-task-attachment-editor',
  imports: [Badge, Button, Icon, Tooltip],
  host: {
    class: 'cvl-form-files',
    role: 'group',
    'aria-label': 'Files',
    '[attr.data-drop]': 'over() || null',
    '(dragover)': 'dragOver($event)',
    '(dragleave)': 'leaves($event) && over.set(false)',
    '(drop)': 'drop($event)',
  },
  template: `
    <header>
      <h2 class="flex-1 font-semibold">Files</h2>
      @if (!readOnly() && takesUploads()) {
        <button cvlButton variant="ghost" size="sm" edge="end" (click)="chooser.click()">
          <cvl-icon name="lucidePlus" size="12" />Add files
        </button>
        <input #chooser type="file" multiple hidden aria-label="Add files" (change)="pick(chooser)" />
      }
    </header>
    @if (rows().length) {
      <ul>
        @for (row of rows(); track row.key) {
          <li>
            <cvl-icon [name]="row.icon" size="14" [style.color]="row.color" />
            @if (row.removal.kind === 'attachment') {
              <button class="cvl-link truncate" (click)="ui.open(row.removal.path)">{{ row.name }}</button>
            } @else {
              <span class="truncate">{{ row.name }}</span>
              <span cvlBadge>{{
                row.removal.kind === 'upload' ? 'New' : sourcesStay() ? row.kind : 'Template copy'
              }}</span>
            }
            @if (!readOnly()) {
              <button
                cvlButton
                variant="ghost"
                size="icon-xs"
                edge="end"
                class="ms-auto"
                [attr.aria-label]="'Remove ' + row.name"
                [cvlTooltip]="row.removal.kind === 'attachment' ? 'Remove when you save' : 'Do not add this file'"
                (click)="removed.emit(row.removal)"
              >
                <cvl-icon name="lucideX" size="12" />
              </button>
            }
          </li>
        }
      </ul>
    } @else {
      <p class="cvl-meta">{{ emptyNote() }}</p>
    }
  `,
})
export class TaskAttachmentEditorComponent {
  readonly files = input.required<FormFiles>();
  readonly readOnly = input(false, { transform: booleanAttribute });
  /** Whether files can be brought from this computer. */
  readonly takesUploads = input(true);
  /** Files from elsewhere in the workspace are meant where they are, and not copied. */
  readonly sourcesStay = input(false, { transform: booleanAttribute });
  readonly emptyNote = input('No files yet. Files are copied into the task and travel with every run.');
  readonly picked = output<File[]>();
  readonly removed = output<AttachmentRemoval>();

  protected readonly ui = inject(UiStateService);
  protected readonly over = signal(false);
  protected readonly leaves = leavesElement;
  protected readonly rows = computed(() => {
    const { attachments, attachmentSources, uploads } = this.files();
    return [
      ...attachments.map((path) => rowOf({ kind: 'attachment', path }, path)),
      ...attachmentSources.map((path) => rowOf({ kind: 'source', path }, path)),
      ...uploads.map((file, place) => rowOf({ kind: 'upload', file }, `${place}:${file.name}`, file.name)),
    ];
  });

  protected pick(chooser: HTMLInputElement): void {
    const files = takeChosen(chooser);
    if (files.length) this.picked.emit(files);
  }

  protected dragOver(event: DragEvent): void {
    if (this.readOnly() || !this.takesUploads() || !bringsFiles(event)) return;
    acceptDrop(event, 'copy');
    this.over.set(true);
  }

  protected drop(event: DragEvent): void {
    if (!this.over()) return;
    acceptDrop(event, 'copy');
    event.stopPropagation();
    this.over.set(false);
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length) this.picked.emit(files);
  }
}

function rowOf(removal: AttachmentRemoval, key: string, name = taskAttachmentOriginalName(key)) {
  const kind = classifyFile(name);
  const fileType = kind === 'markdown' ? undefined : kind;
  return {
    key: `${removal.kind}:${key}`,
    removal,
    name: documentTitle(name, name, fileType),
    icon: nodeIcon({ kind: fileType ? 'file' : 'page', fileType }),
    color: fileKindColor(fileType),
    kind: fileKindLabel(fileType),
  };
}
