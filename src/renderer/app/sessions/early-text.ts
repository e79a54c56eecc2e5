/**
 * Takes what a person types between the name of a new page and its editor, which may still be on its way: without it the
 * keys would work on whatever has the focus meanwhile.
 */
export class EarlyText {
  #field: HTMLTextAreaElement | null = null;
  #path = '';

  listen(path: string): void {
    this.#path = path;
    this.#field?.remove();
    this.#field = document.createElement('textarea');
    this.#field.className = 'sr-only';
    this.#field.ariaLabel = 'Text';
    document.body.append(this.#field);
    this.#field.focus({ preventScroll: true });
  }

  hasFocus(): boolean {
    return this.#field !== null && document.activeElement === this.#field;
  }

  /** Other pages may open for a moment on the way to the new one. */
  isFor(path: string): boolean {
    return this.#field !== null && this.#path === path;
  }

  /** All that was typed, once. */
  take(): string {
    const text = this.#field?.value ?? '';
    this.#field?.remove();
    this.#field = null;
    return text;
  }
}
