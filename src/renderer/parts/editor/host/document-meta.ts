import type { Text } from '@codemirror/state';
import { extractOutline, type OutlineHeading } from '../../../app/sessions/outline.ts';

interface DocumentMeta {
  readonly outline: readonly OutlineHeading[];
  readonly words: number;
  readonly chars: number;
}

export function documentMeta(doc: Text): DocumentMeta {
  const text = doc.toString();
  const words = countWords(text);
  return { outline: extractOutline(text), words, chars: words && text.length };
}

function countWords(text: string): number {
  let words = 0;
  for (const _word of text.matchAll(/\S+/g)) words++;
  return words;
}

const PAUSE_MS = 250;

/** Calls back once somebody stops typing: what it then reads of the whole text would hold up the next key. */
export class AfterTyping {
  readonly #run: () => void;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(run: () => void) {
    this.#run = run;
  }

  soon(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#run(), PAUSE_MS);
  }

  now(): void {
    this.cancel();
    this.#run();
  }

  cancel(): void {
    clearTimeout(this.#timer);
  }
}
