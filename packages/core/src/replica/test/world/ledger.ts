// What people wrote and removed, and so what may be expected of their folders afterwards.
import type { DeviceName } from './steps.ts';

/**
 * Every word that is ever written is one character of its own, so that no difference of two texts can take one apart, and
 * each stands on a line of its own.
 */
export const wordOf = (name: string): string => String.fromCodePoint(0x4e00 + Number(name.slice(1)));
const isWord = (letter: string): boolean => letter >= '\u4e00';
export const wordsIn = (text: string | null | undefined): string[] => Array.from(text ?? '').filter(isWord);
export const told = (text: string | null): string =>
  text === null
    ? '/'
    : wordsIn(text)
        .map((letter) => `w${letter.codePointAt(0)! - 0x4e00}`)
        .join('+');

export class Ledger {
  readonly written = new Set<string>();
  /** Removed by another program before the cloud had it: gone by that person's will. */
  readonly letGo = new Set<string>();
  /** Replaced by somebody's will, so that an old version is enough. */
  readonly overwritten = new Set<string>();
  /** Deleted while all others were idle: nowhere any more. */
  readonly gone = new Set<string>();
  /** In files that other programs changed, by device, since all was quiet. */
  readonly #outside = new Map<string, Set<DeviceName>>();
  readonly #busy = new Set<string>();
  readonly #ever = new Set<string>();

  /** Somebody works with these words. */
  touch(who: string, words: Iterable<string>): void {
    for (const word of words) if (this.gone.has(word)) return this.expectNothingGone(who);
    this.#isBusy(who);
  }

  expectNothingGone(who: string): void {
    this.gone.clear();
    this.#isBusy(who);
  }

  #isBusy(who: string): void {
    this.#busy.add(who);
    this.#ever.add(who);
  }

  changedOutside(who: DeviceName, words: Iterable<string>): void {
    for (const word of words) this.#outside.set(word, (this.#outside.get(word) ?? new Set()).add(who));
  }

  /** Nobody can tell one text twice written from two that are the same. */
  mayBeDoubled(word: string): boolean {
    return (this.#outside.get(word)?.size ?? 0) > 1;
  }

  isQuiet(): void {
    this.#busy.clear();
    this.#outside.clear();
  }

  isAlone(who: DeviceName): boolean {
    return [...this.#busy].every((name) => name === who);
  }

  get hadOneWriter(): boolean {
    return this.#ever.size <= 1;
  }
}
