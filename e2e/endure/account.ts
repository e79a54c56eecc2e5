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

/** The application writes everything this soon after it was typed, and as much later as it is late with all it does. */
const UNWRITTEN_MS = 2000;
/** What it was late with before that says nothing of what it did at the end. */
const LATELY_MS = 5000;

interface Outage {
  readonly from: number;
  /** How late the engine was by then. */
  readonly lateMs: number;
  isOver: boolean;
  windowKilledAt: number | null;
}

/** What was written, when the engine was away, and so what may be missing at the end. */
export class Account {
  readonly #words: Word[] = [];
  readonly #outages: Outage[] = [];
  /** Words that were on their way to the engine when their window was killed. */
  readonly #underway = new Set<Word>();
  readonly #answers: { at: number; tookMs: number }[] = [];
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

  /** The engine answered something that takes no time of its own. */
  answered(tookMs: number, at = Date.now()): void {
    this.#answers.push({ at, tookMs });
  }

  engineKilled(at = Date.now()): void {
    const lately = this.#answers.filter((answer) => answer.at > at - LATELY_MS);
    const lateMs = Math.max(0, ...lately.map(({ tookMs }) => tookMs));
    this.#outages.push({ from: at, lateMs, isOver: false, windowKilledAt: null });
  }

  /** `heard` tells what the engine has passed on by then: that much is safe with it. */
  windowKilled(heard: string | null, at = Date.now()): void {
    this.#windowKills += 1;
    const outage = this.#outages.at(-1);
    if (outage && !outage.isOver) outage.windowKilledAt = at;
    else {
      const last = this.#words.filter((word) => word.writer === 'person' && word.at > at - UNWRITTEN_MS);
      for (const word of last) if (!heard?.includes(word.word)) this.#underway.add(word);
    }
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
    const near = (word: Word): string => {
      const before = this.#words.findLast((other) => other.writer === word.writer && other.at < word.at)?.word ?? '';
      const place = all.indexOf(before);
      const after = this.#outages.map(({ from }) => word.at - from).join(', ');
      return `${word.word} was lost, written ${after} ms after each kill of the engine. There: ${all.slice(place, place + 100)}`;
    };
    const lines = WRITERS.map((writer) => {
      const by = (words: readonly Word[]): number => words.filter((word) => word.writer === writer).length;
      return `${writer}: ${by(this.#words)} words, ${by(excused)} missing as they may, ${by(lost)} lost, ${by(doubled)} doubled`;
    });
    const both = this.#outages.filter(({ windowKilledAt }) => windowKilledAt !== null).length;
    const kills = `engine killed ${this.#outages.length} times, browser ${this.#windowKills} times, ${both} of them together`;
    return { lost, doubled, summary: [...lines, kills, ...lost.map(near)].join('\n') };
  }

  /** A window that lives gives the next engine all that the last one had not written. */
  #isExcused(word: Word): boolean {
    if (this.#underway.has(word)) return true;
    const isOf = ({ from, lateMs, windowKilledAt }: Outage): boolean =>
      windowKilledAt !== null && word.at > from - UNWRITTEN_MS - lateMs && word.at <= windowKilledAt;
    return TYPISTS.includes(word.writer) && this.#outages.some(isOf);
  }
}
