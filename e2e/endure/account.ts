import { setTimeout as pause } from 'node:timers/promises';

const WRITERS = ['person', 'editor', 'agent', 'program'] as const;
export type Writer = (typeof WRITERS)[number];
/** The others were told that their text is written, or wrote it themselves. */
const TYPISTS: readonly Writer[] = ['person', 'editor'];

/** A word that was typed, or that the application said was written. */
interface Word {
  readonly writer: Writer;
  readonly word: string;
  /** When it was finished. */
  readonly at: number;
}

/** The application writes everything this soon after it was typed. */
const UNWRITTEN_MS = 2000;

/** What was written, when the engine was away, and so what may be missing at the end. */
export class Account {
  readonly #words: Word[] = [];
  readonly #outages: { from: number; isOver: boolean; windowKilledAt: number | null }[] = [];
  #begun = 0;
  #windowKills = 0;

  /** A new word, which is no part of any other. */
  next(writer: Writer): string {
    return `${writer}${++this.#begun}.`;
  }

  wrote(writer: Writer, word: string, at = Date.now()): void {
    this.#words.push({ writer, word, at });
  }

  /** The next word of each of them: a writer who cannot write would lose nothing. */
  async nextWords(writers: readonly Writer[] = WRITERS): Promise<string[]> {
    const since = Date.now();
    const next = (writer: Writer): string | undefined =>
      this.#words.find((word) => word.writer === writer && word.at > since)?.word;
    while (!writers.every(next)) {
      if (Date.now() > since + 20_000) throw new Error(`No word of ${writers.filter((one) => !next(one)).join(', ')}`);
      await pause(20);
    }
    return writers.map((writer) => next(writer)!);
  }

  engineKilled(at = Date.now()): void {
    this.#outages.push({ from: at, isOver: false, windowKilledAt: null });
  }

  windowKilled(at = Date.now()): void {
    this.#windowKills += 1;
    const outage = this.#outages.at(-1);
    if (outage && !outage.isOver) outage.windowKilledAt = at;
    this.engineBack();
  }

  engineBack(): void {
    const outage = this.#outages.at(-1);
    if (outage) outage.isOver = true;
  }

  /** Compares with what the files say now. */
  settle(texts: readonly string[]): { lost: Word[]; doubled: Word[]; summary: string } {
    const all = texts.join('\n');
    const missing = this.#words.filter(({ word }) => !all.includes(word));
    const excused = missing.filter((word) => this.#isExcused(word));
    const lost = missing.filter((word) => !excused.includes(word));
    const doubled = this.#words.filter(({ word }) => all.indexOf(word) !== all.lastIndexOf(word));
    const near = (word: Word): string =>
      `${word.word} was lost, written ${this.#outages.map(({ from }) => word.at - from).join(', ')} ms after each kill`;
    const lines = WRITERS.map((writer) => {
      const by = (words: readonly Word[]): number => words.filter((word) => word.writer === writer).length;
      return `${writer}: ${by(this.#words)} words, ${by(excused)} missing as they may, ${by(lost)} lost, ${by(doubled)} doubled`;
    });
    const both = this.#outages.filter(({ windowKilledAt }) => windowKilledAt !== null).length;
    const kills = `engine killed ${this.#outages.length} times, browser ${this.#windowKills} times, ${both} of them together`;
    return { lost, doubled, summary: [...lines, kills, ...lost.map(near)].join('\n') };
  }

  /** A window that lives gives the next engine all that the last one had not written. */
  #isExcused({ writer, at }: Word): boolean {
    return (
      TYPISTS.includes(writer) &&
      this.#outages.some(
        ({ from, windowKilledAt }) => windowKilledAt !== null && at > from - UNWRITTEN_MS && at <= windowKilledAt,
      )
    );
  }
}
