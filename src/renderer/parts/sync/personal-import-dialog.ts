import { Component, signal } from '@angular/core';
import type { ImportChoice, UploadPreview } from '@corvelane/protocol';
import { counted } from '../../ui/format/counted.ts';
import { uploadDefinitionsLine } from '../../app/sync/upload.ts';
import { Button } from '../../ui/controls/button.ts';
import { Select } from '../../ui/controls/select.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { DIALOG, type DialogService, injectDialog } from '../../ui/overlays/dialog.ts';
import { choiceLabels, importClashes } from './import-clashes.ts';

/** Nothing when the person does not want it now. */
export const openPersonalImport = (
  dialogs: DialogService,
  preview: UploadPreview,
): Promise<ImportChoice[] | undefined> =>
  dialogs.open<ImportChoice[], UploadPreview>(PersonalImportDialogComponent, {
    size: 'md',
    closeButton: false,
    context: preview,
  });

/** Asks whether what the person made here before they signed in shall be in their account too. */
@Component({
  selector: 'cvl-personal-import-dialog',
  imports: [Button, DIALOG, Icon, Panel, Select],
  template: `
    <h2 cvlDialogTitle>Bring your local agents and skills into your account?</h2>
    <p>
      These were made on this device before you signed in. Adding them to your account puts them on every device you
      use.
    </p>
    @if (definitions) {
      <p class="mt-3 flex items-center gap-2 text-muted-foreground">
        <cvl-icon name="lucideUsers" size="14" />{{ definitions }}
      </p>
    }
    @if (othersMemories) {
      <p class="mt-3 flex items-center gap-2 text-muted-foreground">
        <cvl-icon name="lucideBrain" size="14" />{{ counted(othersMemories, 'page') }} of what agents remember from
        somebody who was signed in here before.
      </p>
    }
    @if (rows.length > 0) {
      <section cvlPanel class="mt-4">
        <h3 class="font-semibold">Already in your account</h3>
        <ul class="max-h-72 overflow-y-auto" tabindex="0" aria-label="Already in your account">
          @for (row of rows; track row.path) {
            <li class="flex items-center gap-3 border-t border-border py-2 first:border-0">
              <cvl-icon class="text-muted-foreground" [name]="row.icon" size="14" />
              <span class="min-w-0 grow">
                <span class="block truncate font-medium" [title]="row.path">{{ row.label }}</span>
                <span class="cvl-hint block">Your account has {{ row.what }} with this name.</span>
              </span>
              <button
                cvlSelect
                class="w-54 shrink-0"
                [attr.aria-label]="'What to do with ' + row.label"
                [options]="row.options"
                [(value)]="row.choice"
              ></button>
            </li>
          }
        </ul>
      </section>
    }
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Not now</button>
      <button cvlButton data-go-on (click)="add()">Add to account</button>
    </footer>
  `,
})
export class PersonalImportDialogComponent {
  protected readonly dialog = injectDialog<UploadPreview, ImportChoice[]>();
  protected readonly definitions = uploadDefinitionsLine(this.dialog.context.definitions);
  protected readonly othersMemories = this.dialog.context.othersMemories;
  protected readonly counted = counted;
  protected readonly rows = importClashes(this.dialog.context).map((clash) => ({
    ...clash,
    options: choiceLabels(clash),
    choice: signal<ImportChoice['choice'] | null | undefined>('keep_both'),
  }));

  protected add(): void {
    this.dialog.close(this.rows.map(({ path, choice }) => ({ path, choice: choice() ?? 'keep_both' })));
  }
}
