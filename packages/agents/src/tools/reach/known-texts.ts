import { sha256Hex } from '@corvelane/protocol/util/digest';
import { normalizedWorkspacePath } from './access.ts';

/** They are read with every list of conversations. One that looked at more files has forgotten the first as well. */
const MOST_KEPT = 50;
const digestOf = (text: string): string => sha256Hex(text).slice(0, 16);

interface Known {
  readonly digest: string;
  /** Absent for what an earlier turn saw. */
  readonly text?: string;
  /** It was read because it had changed. Whoever types in it goes on while the agent writes. */
  readonly readAgain?: boolean;
}

/**
 * What a conversation knows files to say. An agent that replaces a whole file means the text that it knows: what others
 * have written since must not go with it.
 */
export class KnownTexts {
  readonly #known: Map<string, Known>;
  readonly #refused = new Set<string>();

  constructor(digests: Readonly<Record<string, string>> = {}) {
    this.#known = new Map(Object.entries(digests).map(([path, digest]) => [path, { digest }]));
  }

  /** The conversation was shown the whole text. */
  read(path: string, text: string): void {
    const name = normalizedWorkspacePath(path);
    this.#note(name, { digest: digestOf(text), text, readAgain: this.#refused.delete(name) });
  }

  wrote(path: string, text: string): void {
    this.#note(normalizedWorkspacePath(path), { digest: digestOf(text), text });
  }

  /** The conversation changed a part. If others had changed the file before, it no longer knows the whole. */
  edited(path: string, before: string, after: string): void {
    const name = normalizedWorkspacePath(path);
    const known = this.#known.get(name);
    if (known?.digest === digestOf(before)) this.wrote(path, after);
    else if (known) this.#note(name, { digest: '' });
  }

  forget(path: string): void {
    this.#known.delete(normalizedWorkspacePath(path));
  }

  /** Whether others have changed a file that is to be replaced whole. If it was read for that already: the text read then. */
  changed(path: string, text: string): boolean | { from: string } {
    const name = normalizedWorkspacePath(path);
    const known = this.#known.get(name);
    if (!known || known.digest === digestOf(text)) return false;
    if (known.readAgain && known.text !== undefined) return { from: known.text };
    this.#refused.add(name);
    return true;
  }

  /** For the next turn. */
  digests(): Record<string, string> | undefined {
    const kept = [...this.#known].slice(-MOST_KEPT).map(([path, { digest }]) => [path, digest]);
    return kept.length > 0 ? Object.fromEntries(kept) : undefined;
  }

  /** The newest last. */
  #note(name: string, known: Known): void {
    this.#known.delete(name);
    this.#known.set(name, known);
  }
}
