/*
 * Keeps a page's frontmatter in a signal. Each text is compared by its frontmatter block alone, so
 * edits further down cause no read, and a changed block is read only after a pause.
 */
import { signal } from '@angular/core';
import type { Text } from '@codemirror/state';
import { frontmatterEnd } from '../core/frontmatter.ts';

type Frontmatter = Readonly<Record<string, unknown>>;

const PAUSE_MS = 400;

/** A page's frontmatter as the engine reads it, asked for again whenever its block in the text has changed. */
export class PageFrontmatter {
  readonly #read: () => Promise<Frontmatter>;
  readonly #value = signal<Frontmatter>({});
  #source = '';
  #timer: ReturnType<typeof setTimeout> | undefined;

  readonly value = this.#value.asReadonly();

  constructor(read: () => Promise<Frontmatter>) {
    this.#read = read;
  }

  follow(doc: Text): void {
    const source = doc.sliceString(0, frontmatterEnd(doc));
    if (source === this.#source) return;
    this.#source = source;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(async () => {
      // A read that fails counts as no frontmatter.
      const value = await this.#read().catch((): Frontmatter => ({}));
      // A slow read may end after the block has changed again; its answer is then dropped.
      if (source === this.#source) this.#value.set(value);
    }, PAUSE_MS);
  }

  forget(): void {
    clearTimeout(this.#timer);
    this.#source = '';
    this.#value.set({});
  }
}
