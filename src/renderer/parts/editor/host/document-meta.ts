import type { Text } from '@codemirror/state';
import { extractOutline, type OutlineHeading } from '../../../app/sessions/outline.ts';

interface DocumentMeta {
  readonly outline: readonly OutlineHeading[];
  readonly words: number;
  readonly chars: number;
}

export function documentMeta(doc: Text): DocumentMeta {
  const text = doc.toString();
  const words = countWords(doc);
  return { outline: extractOutline(text), words, chars: words && text.length };
}

/** By piece: of a long text nearly all stays the same between two pauses, and no word goes on in the next line. */
const known = new WeakMap<Text, number>();

function countWords(piece: Text): number {
  const before = known.get(piece);
  if (before !== undefined) return before;
  const words = piece.children
    ? piece.children.reduce((sum, child) => sum + countWords(child), 0)
    : (piece.toString().match(/\S+/g)?.length ?? 0);
  known.set(piece, words);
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
