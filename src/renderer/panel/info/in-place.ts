import { DestroyRef, Directive, effect, ElementRef, inject, input, output } from '@angular/core';

type TextField = HTMLInputElement | HTMLTextAreaElement;

/**
 * A stored text that is edited where it stands: leaving the field hands over what was typed, Escape takes it back. A
 * field that goes while somebody types in it, because another page is opened, hands its text over all the same, to
 * the function that it was drawn with.
 */
@Directive({
  selector: '[cvlInPlace]',
  host: { '(keydown)': 'onKey($event)', '(blur)': 'finish()' },
})
export class InPlace {
  readonly stored = input.required<string>({ alias: 'cvlInPlace' });
  /** False takes the typed text back. */
  readonly commit = input.required<(typed: string) => unknown>({ alias: 'cvlInPlaceCommit' });

  readonly #field = inject<ElementRef<TextField>>(ElementRef).nativeElement;
  /** What the field was last given. */
  #given = '';

  constructor() {
    effect(() => {
      const stored = this.stored();
      if (this.#field.value === this.#given) this.#give(stored);
    });
    inject(DestroyRef).onDestroy(() => void this.finish());
  }

  protected onKey(event: KeyboardEvent): void {
    if (event.isComposing) return;
    const leaves = event.key === 'Escape' || (event.key === 'Enter' && this.#field instanceof HTMLInputElement);
    if (!leaves) return;
    event.preventDefault();
    if (event.key === 'Escape') this.#give(this.stored());
    this.#field.blur();
  }

  protected async finish(): Promise<void> {
    const typed = this.#field.value;
    if (typed === this.#given) return;
    this.#given = typed;
    if ((await this.commit()(typed)) === false) this.#give(this.stored());
  }

  #give(text: string): void {
    this.#field.value = this.#given = text;
  }
}

/** A field that takes one new thing at a time: Enter hands it over, and leaving the field forgets it. */
@Directive({ selector: 'input[cvlEntry]', host: { '(keydown)': 'onKey($event)', '(blur)': 'field.value = ""' } })
export class EntryField {
  readonly entered = output<string>({ alias: 'cvlEntry' });
  protected readonly field = inject<ElementRef<HTMLInputElement>>(ElementRef).nativeElement;

  protected onKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    const text = this.field.value.trim();
    this.field.value = '';
    if (text) this.entered.emit(text);
  }
}
