/** A word that somebody saw in the application, or that it said was written. */
interface Word {
  readonly writer: string;
  readonly word: string;
  /** When it was begun. */
  readonly at: number;
}

/** The application writes everything this soon after it was typed. */
const UNWRITTEN_MS = 2000;

/** What was written, when the engine was away, and so what may be missing at the end. */
export class Account {
  readonly #words: Word[] = [];
  readonly #outages: { from: number; to: number; windowKilled: boolean }[] = [];
  #counts = new Map<string, number>();

  /** A new word, which nobody wrote before. */
  next(writer: string): string {
    const count = (this.#counts.get(writer) ?? 0) + 1;
    this.#counts.set(writer, count);
    return `${writer}${count}`;
  }

  wrote(writer: string, word: string, at: number): void {
    this.#words.push({ writer, word, at });
  }

  engineKilled(): void {
    this.#outages.push({ from: Date.now(), to: Infinity, windowKilled: false });
  }

  windowKilled(): void {
    const outage = this.#outages.at(-1);
    if (outage?.to === Infinity) outage.windowKilled = true;
  }

  engineBack(): void {
    const outage = this.#outages.at(-1);
    if (outage?.to === Infinity) outage.to = Date.now();
  }

  /** Compares with what the files say now. */
  settle(texts: readonly string[]): { lost: Word[]; excused: Word[]; summary: string } {
    const found = new Set(texts.flatMap((text) => text.split(/\s+/)));
    const missing = this.#words.filter(({ word }) => !found.has(word));
    const excused = missing.filter(({ at }) => this.#isExcused(at));
    const lost = missing.filter((word) => !excused.includes(word));
    const near = (word: Word): string =>
      `${word.word} was lost, written ${this.#outages.map(({ from }) => word.at - from).join(', ')} ms after each kill`;
    const lines = Array.from(this.#counts.keys(), (writer) => {
      const by = (words: readonly Word[]): number => words.filter((word) => word.writer === writer).length;
      return `${writer}: ${by(this.#words)} words, ${by(excused)} missing as they may, ${by(lost)} lost`;
    });
    return {
      lost,
      excused,
      summary: [...lines, `engine killed ${this.#outages.length} times`, ...lost.map(near)].join('\n'),
    };
  }

  #isExcused(at: number): boolean {
    return this.#outages.some(
      ({ from, to, windowKilled }) =>
        (at > from - UNWRITTEN_MS && at <= from) || (windowKilled && at > from && at < to),
    );
  }
}
