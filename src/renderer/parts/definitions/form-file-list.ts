import { booleanAttribute, Component, input, output, signal } from '@angular/core';
import { classifyFile } from '@corvelane/protocol';
import { acceptDrop, bringsFiles, leavesElement, takeChosen } from '../../ui/behaviour/outside-files.ts';
import { Button } from '../../ui/controls/button.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { documentTitle, fileKindColor, fileKindLabel, nodeIcon } from '../../ui/format/files.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';

/** A file of a form, saved or still to be added. */
export interface FormFileRow {
  readonly key: string;
  readonly name: string;
  readonly icon: string;
  readonly color: string | undefined;
  /** Where it stands. Null: its name leads nowhere. */
  readonly path: string | null;
  readonly badges: readonly string[];
  /** What removing it means. */
  readonly removal: string;
}

/** How a file of this name shows in the list, and what kind of file it is. */
export function fileLook(file: string) {
  const kind = classifyFile(file);
  const fileType = kind === 'markdown' ? undefined : kind;
  return {
    name: documentTitle(file, file, fileType),
    icon: nodeIcon({ kind: fileType ? 'file' : 'page', fileType }),
    color: fileKindColor(fileType),
    kind: fileKindLabel(fileType),
  };
}

/** A file picked again takes the place of the earlier one. */
export const withPicked = (files: readonly File[], picked: readonly File[]): File[] => [
  ...files.filter(({ name }) => !picked.some((file) => file.name === name)),
  ...picked,
];

/** Shows the files of a form and reports what is picked, dropped or removed; the form keeps the list and saves it. */
@Component({
  selector: 'cvl-form-file-list',
  imports: [Badge, Button, Icon, IconButton, Tooltip],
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
      @if (!readOnly() && takesFiles()) {
        <button cvlButton variant="ghost" size="sm" edge="end" (click)="chooser.click()">
          <cvl-icon name="lucidePlus" size="12" />Add files
        </button>
        <input #chooser type="file" multiple hidden [attr.aria-label]="chooserLabel()" (change)="pick(chooser)" />
      }
    </header>
    @if (rows().length) {
      <ul>
        @for (row of rows(); track row.key) {
          <li>
            <cvl-icon [name]="row.icon" size="14" [style.color]="row.color" />
            @if (row.path !== null) {
              <button class="cvl-link truncate" (click)="opened.emit(row.path)">{{ row.name }}</button>
            } @else {
              <span class="truncate">{{ row.name }}</span>
            }
            @for (badge of row.badges; track badge) {
              <span cvlBadge>{{ badge }}</span>
            }
            @if (!readOnly()) {
              <button
                cvlIconButton="lucideX"
                small
                iconSize="12"
                edge="end"
                class="ms-auto"
                [attr.aria-label]="'Remove ' + row.name"
                [cvlTooltip]="row.removal"
                (click)="removed.emit(row)"
              ></button>
            }
          </li>
        }
      </ul>
    } @else {
      <p class="cvl-meta">{{ emptyNote() }}</p>
    }
  `,
})
export class FormFileList<Row extends FormFileRow> {
  readonly rows = input.required<readonly Row[]>();
  readonly readOnly = input(false, { transform: booleanAttribute });
  /** Whether files can be brought from this computer. */
  readonly takesFiles = input(true);
  readonly chooserLabel = input('Add files');
  readonly emptyNote = input('No files added.');
  readonly picked = output<File[]>();
  readonly removed = output<Row>();
  readonly opened = output<string>();

  protected readonly over = signal(false);
  protected readonly leaves = leavesElement;

  protected pick(chooser: HTMLInputElement): void {
    const files = takeChosen(chooser);
    if (files.length) this.picked.emit(files);
  }

  protected dragOver(event: DragEvent): void {
    if (this.readOnly() || !this.takesFiles() || !bringsFiles(event)) return;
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
