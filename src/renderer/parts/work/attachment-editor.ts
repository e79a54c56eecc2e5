import { booleanAttribute, Component, computed, inject, input, output } from '@angular/core';
import { taskAttachmentOriginalName } from '@corvelane/protocol/model/work/owned-attachments';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { fileLook, FormFileList, withPicked } from '../definitions/form-file-list.ts';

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

export const withUploads = (files: FormFiles, added: readonly File[]): FormFiles => ({
  ...files,
  uploads: withPicked(files.uploads, added),
});

export function withoutFile(files: FormFiles, removal: AttachmentRemoval): FormFiles {
  if (removal.kind === 'upload') return { ...files, uploads: files.uploads.filter((file) => file !== removal.file) };
  const list = removal.kind === 'attachment' ? 'attachments' : 'attachmentSources';
  return { ...files, [list]: files[list].filter((path) => path !== removal.path) };
}

@Component({
  selector: 'cvl-task-attachment-editor',
  imports: [FormFileList],
  host: { class: 'contents' },
  template: `
    <cvl-form-file-list
      [rows]="rows()"
      [readOnly]="readOnly()"
      [takesFiles]="takesUploads()"
      [emptyNote]="emptyNote()"
      (picked)="picked.emit($event)"
      (removed)="removed.emit($event.from)"
      (opened)="ui.open($event)"
    />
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
  protected readonly rows = computed(() => {
    const { attachments, attachmentSources, uploads } = this.files();
    return [
      ...attachments.map((path) => this.#rowOf({ kind: 'attachment', path }, path)),
      ...attachmentSources.map((path) => this.#rowOf({ kind: 'source', path }, path)),
      ...uploads.map((file, place) => this.#rowOf({ kind: 'upload', file }, `${place}:${file.name}`, file.name)),
    ];
  });

  #rowOf(from: AttachmentRemoval, key: string, file = taskAttachmentOriginalName(key)) {
    const { kind, ...look } = fileLook(file);
    const row = { ...look, from, key: `${from.kind}:${key}` };
    if (from.kind === 'attachment') return { ...row, path: from.path, badges: [], removal: 'Remove when you save' };
    const badge = from.kind === 'upload' ? 'New' : this.sourcesStay() ? kind : 'Template copy';
    return { ...row, path: null, badges: [badge], removal: 'Do not add this file' };
  }
}
