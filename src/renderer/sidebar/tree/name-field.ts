import { afterNextRender, Directive, ElementRef, inject, input } from '@angular/core';
import type { TreeDraft } from './tree-draft.ts';
import { TreeEditing } from './tree-editing.ts';

/** Takes a name in its place: Enter and leaving the field commit it, Escape leaves all as it was. */
@Directive({
  selector: 'input[cvlNameField]',
  host: { spellcheck: 'false', autocomplete: 'off', '(keydown)': 'onKey($event)', '(blur)': 'onBlur()' },
})
export class NameField {
  readonly draft = input.required<TreeDraft>({ alias: 'cvlNameField' });
  readonly #editing = inject(TreeEditing);
  readonly #field = inject<ElementRef<HTMLInputElement>>(ElementRef).nativeElement;

  constructor() {
    afterNextRender(() => {
      this.#field.value = this.draft().shown;
      this.#field.focus();
      this.#field.select();
    });
  }

  protected onKey(event: KeyboardEvent): void {
    if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    if (event.key === 'Escape') this.#editing.cancelDraft();
    else void this.#editing.commitDraft(this.draft(), this.#field.value, { stay: true });
  }

  protected onBlur(): void {
    // When the whole window loses the focus, the person comes back to go on typing.
    if (document.activeElement !== this.#field) void this.#editing.commitDraft(this.draft(), this.#field.value);
  }
}
