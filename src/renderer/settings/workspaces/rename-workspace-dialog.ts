/*
 * Asks for a new name in a dialog and leaves the renaming itself to the caller. The caller's save
 * function answers null on success, which closes the dialog with true, or a sentence, which
 * appears at the field while the dialog stays open for another try. Closing without success makes
 * the opener answer false.
 */
import { afterNextRender, Component, computed, type ElementRef, signal, viewChild } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { Field } from '../../ui/controls/field.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { DIALOG, type DialogService, injectDialog } from '../../ui/overlays/dialog.ts';

interface Renaming {
  title: string;
  description: string;
  name: string;
  /** Answers what was wrong, or null. */
  save: (name: string) => Promise<string | null>;
}

/** Whether the name was changed. */
export const openRenameWorkspaceDialog = async (dialogs: DialogService, context: Renaming): Promise<boolean> =>
  (await dialogs.open<boolean, Renaming>(RenameWorkspaceDialogComponent, { closeButton: false, context })) ?? false;

@Component({
  selector: 'cvl-rename-workspace-dialog',
  imports: [Button, DIALOG, Field, TextInput],
  template: `
    <h2 cvlDialogTitle>{{ context.title }}</h2>
    <p class="mb-4">{{ context.description }}</p>
    <cvl-field label="Name" [error]="refusal()">
      <input
        #field
        cvlInput
        autocomplete="off"
        [value]="name()"
        (input)="name.set($any($event.target).value)"
        (keydown.enter)="save()"
      />
    </cvl-field>
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Cancel</button>
      <button cvlButton [disabled]="!canSave()" (click)="save()">{{ busy() ? 'Saving…' : 'Save' }}</button>
    </footer>
  `,
})
export class RenameWorkspaceDialogComponent {
  protected readonly dialog = injectDialog<Renaming, boolean>();
  protected readonly context = this.dialog.context;
  protected readonly name = signal(this.context.name);
  protected readonly busy = signal(false);
  protected readonly refusal = signal<string | null>(null);
  /**
   * Compares the trimmed text, so spaces around the old name do not count as a change: 'Notes '
   * for 'Notes' cannot be saved.
   */
  protected readonly canSave = computed(() => {
    const name = this.name().trim();
    return !this.busy() && name !== '' && name !== this.context.name;
  });
  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');

  constructor() {
    // The input exists only after the first render; reading the required view child earlier would
    // throw.
    afterNextRender(() => this.#selectName());
  }

  protected async save(): Promise<void> {
    // Enter in the field gets here without the button, so its disabled state alone would not stop
    // an empty name or a second save.
    if (!this.canSave()) return;
    this.busy.set(true);
    this.refusal.set(null);
    // The finally releases the buttons even if the caller's save throws instead of answering.
    const refusal = await this.context.save(this.name().trim()).finally(() => this.busy.set(false));
    if (refusal === null) return this.dialog.close(true);
    this.refusal.set(refusal);
    // Selected again so that typing replaces the refused name at once.
    this.#selectName();
  }

  #selectName(): void {
    this.field().nativeElement.focus();
    this.field().nativeElement.select();
  }
}
