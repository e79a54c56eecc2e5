import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Actor } from '@corvelane/protocol';
import { askEngine } from '../../ask-engine.ts';
import { type Desk, read, readdirBelow } from './desk.ts';
import type { Kind, Step } from './steps.ts';

const mara: Actor = { kind: 'user', id: 'mara', displayName: 'Mara' };
/** One letter each, so that a key is a word. */
const WORDS = /[\u4e00-\u9fff]/g;
const FIRST_WORD = 0x4e00;
const WORD_COUNT = 0x5000;
const REST_MS = 25_000;
const NEEDS_FILE: ReadonlySet<Kind> = new Set(['open', 'remove', 'blink', 'save', 'replace', 'move', 'swap', 'rename']);

let folders = 0;
let words = 0;
const nextWord = (): string => String.fromCharCode(FIRST_WORD + (words++ % WORD_COUNT));
const wordsOf = (text: string): string => (text.match(WORDS) ?? []).join('');

/** Lives through the steps in a folder of its own, and answers what is wrong once all is at rest. */
export async function live(desk: Desk, steps: readonly Step[]): Promise<string[]> {
  const trace = new Trace(desk, `Trace ${++folders}`);
  await trace.begin();
  for (const step of steps) await trace.happen(step);
  return trace.faultsAtRest();
}

class Trace {
  readonly #desk: Desk;
  readonly #folder: string;
  readonly #data: string;
  readonly #typed = new Set<string>();
  /** What other programs have deleted or written over. */
  readonly #removed = new Set<string>();

  constructor(desk: Desk, folder: string) {
    this.#desk = desk;
    this.#folder = folder;
    this.#data = join(desk.app.workspace, 'Data', folder);
  }

  async begin(): Promise<void> {
    for (const path of ['a.md', 'b.md', 'F/c.md']) this.#write(path, nextWord());
    await this.#desk.showBoth(`${this.#folder}/a.md`, `${this.#folder}/b.md`);
  }

  #file = (path: string): string => join(this.#data, path);
  #write(path: string, text: string): void {
    mkdirSync(dirname(this.#file(path)), { recursive: true });
    writeFileSync(this.#file(path), text);
  }
  #remove(text: string | null): void {
    for (const word of wordsOf(text ?? '')) this.#removed.add(word);
  }
  /** As editors save: a new file takes the place of the old one. */
  #replace(path: string, text: string): void {
    this.#write(`${path}.new`, text);
    renameSync(this.#file(`${path}.new`), this.#file(path));
  }

  async happen(step: Step): Promise<void> {
    // Whoever finds no file of that name does nothing.
    if (NEEDS_FILE.has(step.do) && read(this.#file(step.path)) === null) return;
    await this.#steps[step.do](step);
  }

  readonly #steps: Readonly<Record<Kind, (step: Step) => unknown>> = {
    type: ({ pane }) => this.#type(pane),
    pass: ({ ms }) => pause(ms),
    open: async ({ pane, path }) => {
      await this.#desk.focus(pane);
      await this.#desk.show(`${this.#folder}/${path}`);
    },
    remove: ({ path }) => {
      this.#remove(read(this.#file(path)));
      rmSync(this.#file(path), { force: true });
    },
    blink: ({ path, ms }) => this.#blink(path, ms),
    save: ({ path }) => this.#write(path, nextWord() + read(this.#file(path))),
    replace: ({ path }) => this.#replace(path, nextWord() + read(this.#file(path))),
    move: ({ path, to }) => {
      if (path === to) return;
      this.#remove(read(this.#file(to)));
      mkdirSync(dirname(this.#file(to)), { recursive: true });
      renameSync(this.#file(path), this.#file(to));
    },
    swap: ({ path, to }) => {
      if (path === to || read(this.#file(to)) === null) return;
      renameSync(this.#file(path), this.#file('aside'));
      renameSync(this.#file(to), this.#file(path));
      renameSync(this.#file('aside'), this.#file(to));
    },
    rename: ({ path, to }) => {
      const names = { from: `${this.#folder}/${path}`, to: `${this.#folder}/${to}` };
      // Refused where the name is taken, or the engine away. Nobody waits: people type on meanwhile.
      void askEngine(this.#desk.page, 'page.rename', { ...names, actor: mara }).catch(() => undefined);
    },
    kill: () => this.#desk.killEngine(),
    start: () => this.#desk.startEngine(),
    reload: () => this.#desk.reload(),
  };

  async #type(pane: number): Promise<void> {
    const typed = await this.#desk.type(pane, nextWord());
    if (typed) this.#typed.add(typed.word);
  }

  /** The file is away for a moment, as with `git checkout` there and back. */
  async #blink(path: string, ms: number): Promise<void> {
    const aside = this.#file('aside');
    renameSync(this.#file(path), aside);
    await pause(ms);
    if (read(this.#file(path)) === null) return renameSync(aside, this.#file(path));
    this.#remove(read(aside));
    rmSync(aside);
  }

  /** Waits until nothing is wrong any more, types once more into each editor, and waits again. */
  async faultsAtRest(): Promise<string[]> {
    await this.#desk.startEngine();
    const faults = await this.#lastFaults();
    if (faults.length > 0) return faults;
    const before = this.#typed.size;
    for (const pane of [0, 1]) await this.#type(pane);
    if (this.#typed.size - before < (await this.#desk.panes()).length) return ['a page cannot be typed in'];
    return this.#lastFaults();
  }

  async #lastFaults(): Promise<string[]> {
    for (const latest = performance.now() + REST_MS; ; await pause(100)) {
      const faults = await this.#faults();
      if (faults.length === 0 || performance.now() > latest) return faults;
    }
  }

  async #faults(): Promise<string[]> {
    const desk = this.#desk;
    const faults = new Set<string>();
    const panes = await desk.panes();
    const files = readdirBelow(this.#data).filter((path) => path.endsWith('.md'));
    const texts = new Map(files.map((path) => [path, wordsOf(read(this.#file(path)) ?? '')]));
    for (const { name, text, bar } of panes) {
      const isIn = ([path, saved]: [string, string]): boolean =>
        (name === null || path === `${name}.md` || path.endsWith(`/${name}.md`)) && saved === wordsOf(text);
      if (bar === null && ![...texts].some(isIn)) faults.add('editor and file differ, untold');
    }
    for (const text of texts.values()) if (new Set(text).size < text.length) faults.add('a word twice in a file');

    const inFiles = [...texts.values()].join('');
    const missing = [...this.#typed].filter((word) => !inFiles.includes(word) && !this.#removed.has(word));
    if (missing.length > 0) {
      const shown = panes.map(({ text, bar }) => (bar === null ? '' : text)).join('');
      const elsewhere = desk.trash() + desk.kept() + shown + (await this.#history());
      for (const word of missing) if (!elsewhere.includes(word)) faults.add('a word is lost');
    }
    return [...faults];
  }

  async #history(): Promise<string> {
    const { checkpoints } = await askEngine(this.#desk.page, 'checkpoint.list', {});
    return checkpoints.map(({ before, after }) => before + after).join('\n');
  }
}
