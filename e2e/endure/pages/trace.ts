import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Actor, EngineContract, EngineMethod, ParamsOf, ResultOf } from '@corvelane/protocol';
import type { TextEncoding } from '@corvelane/protocol/util/file-text';
import { encodeText } from '@corvelane/storage';
import { lastOf } from '../last-of.ts';
import { type Desk, type Pane, read, readdirBelow } from './desk.ts';
import { Kin } from './kin.ts';
import { OtherWindow } from './other-window.ts';
import type { Form, Kind, Step } from './steps.ts';
import { Untold } from './untold.ts';

const mara: Actor = { kind: 'user', id: 'mara', displayName: 'Mara' };
/** One letter each, so that a key is a word. */
const WORDS = /[\u4e00-\u9fff]/g;
const FIRST_WORD = 0x4e00;
const WORD_COUNT = 0x5000;
const OVER = /^(?:The disk is full|This folder is read-only|The workspace engine)/;
const ANSWER_MS = 5000;
/** What other programs do, who do not try while they cannot write. */
const BY_OTHERS: ReadonlySet<Kind> = new Set(['remove', 'blink', 'save', 'replace', 'move', 'swap', 'shift', 'wipe']);
const NEEDS_FILE: ReadonlySet<Kind> = new Set([
  'open',
  'remove',
  'blink',
  'save',
  'replace',
  'move',
  'swap',
  'rename',
  'delete',
  'other',
]);

const ENCODINGS: { readonly [Name in Form]?: TextEncoding } = { marked: 'utf-8 with a mark', 'utf-16': 'utf-16le' };
/** What stands in a page behind its first word. */
const FILLING: { readonly [Name in Form]?: string } = {
  windows: '\r\nAnother line.\r\n',
  long: `\n${'A line of a long page, with **words** that [[lead]] elsewhere.\n'.repeat(4000)}`,
};

let folders = 0;
let words = 0;
const nextWord = (): string => String.fromCharCode(FIRST_WORD + (words++ % WORD_COUNT));
const wordsOf = (text: string): string => (text.match(WORDS) ?? []).join('');

/** Lives through the steps in a folder of its own, and answers what is wrong once all is at rest. */
export async function live(desk: Desk, steps: readonly Step[]): Promise<string[]> {
  const trace = new Trace(desk, `Trace ${++folders}`);
  await trace.begin(steps[0]?.do === 'form' ? steps[0].form : 'plain');
  try {
    for (const step of steps) await trace.happen(step);
  } finally {
    await trace.endOfSteps();
  }
  return trace.faultsAtRest();
}

class Trace {
  readonly #desk: Desk;
  readonly #folder: string;
  readonly #data: string;
  readonly #other: OtherWindow;
  /** Each word, with the text in which it was typed. */
  readonly #typed = new Map<string, string>();
  /** What was typed in the second window, which is played here and keeps nothing when the engine is gone. */
  readonly #typedThere = new Set<string>();
  /** What was written into a file by somebody else, with its path. */
  readonly #written = new Map<string, string>();
  /** What other programs have deleted or written over. */
  readonly #removed = new Set<string>();
  readonly #kin = new Kin();
  readonly #untold = new Set<string>();
  #form: Form = 'plain';
  #watch: Untold | null = null;

  constructor(desk: Desk, folder: string) {
    this.#desk = desk;
    this.#folder = folder;
    this.#data = join(desk.workspace, 'Data', folder);
    this.#other = new OtherWindow(() => desk.openPort());
  }

  async begin(form: Form): Promise<void> {
    this.#form = form;
    const pages = ['a.md', 'b.md', 'F/c.md'].map((path) => ({ path, text: this.#wordFor(path) }));
    for (const { path, text } of pages) this.#write(path, text + (FILLING[form] ?? ''));
    await this.#desk.showBoth(pages.slice(0, 2).map(({ path, text }) => ({ path: `${this.#folder}/${path}`, text })));
    this.#watch = new Untold(() => this.#unsaved());
  }

  async endOfSteps(): Promise<void> {
    for (const fault of (await this.#watch?.end()) ?? []) this.#untold.add(fault);
  }

  #wordFor(path: string): string {
    const word = nextWord();
    this.#written.set(word, path);
    return word;
  }
  #file = (path: string): string => join(this.#data, path);
  #write(path: string, text: string): void {
    mkdirSync(dirname(this.#file(path)), { recursive: true });
    writeFileSync(this.#file(path), encodeText(text, ENCODINGS[this.#form] ?? 'utf-8'));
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
    if (BY_OTHERS.has(step.do) && this.#desk.trouble) return;
    await this.#steps[step.do](step);
  }

  readonly #steps: Readonly<Record<Kind, (step: Step) => unknown>> = {
    form: () => undefined,
    type: ({ pane }) => this.#type(pane),
    other: ({ path }) => this.#typeThere(path),
    leave: () => this.#other.leave().catch(() => undefined),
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
    save: ({ path }) => this.#write(path, this.#wordFor(path) + read(this.#file(path))),
    replace: ({ path }) => this.#replace(path, this.#wordFor(path) + read(this.#file(path))),
    move: ({ path, to }) => {
      if (path === to) return;
      this.#kin.join(path, to);
      this.#remove(read(this.#file(to)));
      mkdirSync(dirname(this.#file(to)), { recursive: true });
      renameSync(this.#file(path), this.#file(to));
    },
    swap: ({ path, to }) => {
      if (path === to || read(this.#file(to)) === null) return;
      this.#kin.join(path, to);
      renameSync(this.#file(path), this.#file('aside'));
      renameSync(this.#file(to), this.#file(path));
      renameSync(this.#file('aside'), this.#file(to));
    },
    rename: ({ path, to }) => {
      this.#kin.join(path, to);
      const names = { from: `${this.#folder}/${path}`, to: `${this.#folder}/${to}` };
      this.#ask('page.rename', { ...names, actor: mara });
    },
    delete: ({ path }) => this.#ask('page.delete', { path: `${this.#folder}/${path}`, actor: mara }),
    restore: () =>
      this.#ask('trash.list', {}, ({ entries }) => {
        const deleted = entries.find(({ originalPath }) => originalPath.startsWith(this.#folder));
        if (deleted) this.#ask('trash.restore', { id: deleted.id, actor: mara });
      }),
    shift: () => this.#renameFolder((from, to) => renameSync(this.#file(from), this.#file(to))),
    wipe: () => {
      for (const path of ['F/c.md', 'F/d.md']) this.#remove(read(this.#file(path)));
      rmSync(this.#file('F'), { recursive: true, force: true });
    },
    carry: () =>
      this.#renameFolder((from, to) =>
        this.#ask('folder.rename', { from: `${this.#folder}/${from}`, to: `${this.#folder}/${to}`, actor: mara }),
      ),
    clear: () => this.#ask('folder.delete', { path: `${this.#folder}/F`, actor: mara }),
    full: () => this.#desk.suffer('full'),
    protect: () => this.#desk.suffer('read-only'),
    away: () => this.#desk.suffer('away'),
    mend: () => this.#desk.mend(),
    told: () => this.#told(),
    kill: ({ ms }) => this.#kill(ms / 50),
    start: () => this.#desk.startEngine(),
    // A window that begins without its folder asks for another one.
    reload: async () => {
      if (this.#desk.trouble === 'away') return;
      this.#other.isGone();
      await this.#desk.reload();
    },
  };

  /** One way, and the next time back. */
  #renameFolder(rename: (from: string, to: string) => void): void {
    const isThere = (folder: string): boolean => existsSync(this.#file(folder));
    if (isThere('F') === isThere('G')) return;
    for (const name of ['c.md', 'd.md']) this.#kin.join(`F/${name}`, `G/${name}`);
    if (isThere('F')) rename('F', 'G');
    else rename('G', 'F');
  }

  /** As another window or an agent does. Nobody waits for the answer, which may be a refusal: people type on meanwhile. */
  #ask<Method extends EngineMethod>(
    method: Method,
    params: ParamsOf<EngineContract, Method>,
    then: (answer: ResultOf<EngineContract, Method>) => void = () => {},
  ): void {
    if (this.#desk.hasEngine)
      this.#desk
        .ask(method, params)
        .then(then)
        .catch(() => undefined);
  }

  async #type(pane: number): Promise<void> {
    const word = nextWord();
    const into = await this.#desk.type(pane, word);
    if (into !== null) this.#typed.set(word, into);
  }

  async #typeThere(path: string): Promise<void> {
    if (!this.#desk.hasEngine) return;
    const word = nextWord();
    // Of a long page, the panes show the start.
    const at = this.#form === 'long' ? 0 : undefined;
    const into = await this.#other.type(`${this.#folder}/${path}`, word, at).catch(() => null);
    if (into === null) return;
    this.#typed.set(word, into);
    this.#typedThere.add(word);
  }

  #kill(afterSteps: number): void {
    this.#desk.killEngine(afterSteps);
    this.#other.isGone();
    const inFiles = [...this.#texts().values()].join('');
    for (const word of this.#typedThere) if (!inFiles.includes(word)) this.#removed.add(word);
  }

  /** The file is away for a moment, as with `git checkout` there and back. */
  async #blink(path: string, ms: number): Promise<void> {
    const aside = this.#file('aside');
    renameSync(this.#file(path), aside);
    await pause(ms);
    // Its folder may have another name by now.
    mkdirSync(dirname(this.#file(path)), { recursive: true });
    if (read(this.#file(path)) === null) return renameSync(aside, this.#file(path));
    this.#remove(read(aside));
    rmSync(aside);
  }

  /** Mends all, waits until nothing is wrong any more, types once more into each editor, and waits again. */
  async faultsAtRest(): Promise<string[]> {
    this.#desk.mend();
    await this.#desk.engineIsBack();
    if (this.#untold.size > 0) return [...this.#untold];
    const faults = await lastOf(() => this.#faults());
    if (faults.length > 0) return faults;
    const before = this.#typed.size;
    for (const pane of [0, 1]) await this.#type(pane);
    const panes = await this.#desk.panes();
    if (this.#typed.size - before < panes.length) return [`a page cannot be typed in: ${JSON.stringify(panes)}`];
    const last = await lastOf(() => this.#faults());
    // A page without a file is not let go by whoever closes it first.
    await this.#other.leave().catch(() => undefined);
    return last.length > 0 ? last : this.#neverOffered();
  }

  /** What the device still keeps is a text that somebody has to choose about, and reads so when the page is opened. */
  async #neverOffered(): Promise<string[]> {
    const faults: string[] = [];
    for (const path of this.#desk.keptPaths(this.#folder)) {
      await this.#desk.focus(0);
      await this.#desk.show(path);
      const unsaid = await lastOf(async () =>
        this.#desk.keptPaths(this.#folder).includes(path) && (await this.#desk.panes()).every(({ bar }) => bar === null)
          ? [path]
          : [],
      );
      if (unsaid.length > 0) faults.push(`what was typed in ${path} is kept on this device and not offered`);
      else await this.#desk.keepMine();
    }
    return faults;
  }

  /** What somebody typed, sees, and can neither find in a file nor read why. */
  async #unsaved(): Promise<string[]> {
    if (this.#desk.hasEngine) await this.#other.answer();
    const panes = await this.#desk.panes();
    if (await this.#desk.saysOfAll()) return [];
    const inFiles = [...this.#texts().values()].join('');
    const shown = panes.filter(({ bar }) => bar === null).flatMap(({ text }) => Array.from(wordsOf(text)));
    return shown.filter((word) => this.#typed.has(word) && !this.#removed.has(word) && !inFiles.includes(word));
  }

  /** While the trouble lasts, whoever sees a text that is in no file reads why. */
  async #told(): Promise<void> {
    const untold = async (): Promise<string[]> => {
      if (await this.#desk.saysOfAll()) return [];
      return this.#untoldIn(await this.#desk.panes(), this.#texts());
    };
    for (const fault of await lastOf(untold)) this.#untold.add(`${fault} while it lasts`);
  }

  /** What the files say now, by path. */
  #texts(): Map<string, string> {
    const files = readdirBelow(this.#data).filter((path) => path.endsWith('.md'));
    return new Map(files.map((path) => [path, wordsOf(read(this.#file(path)) ?? '')]));
  }

  #untoldIn(panes: readonly Pane[], texts: ReadonlyMap<string, string>): string[] {
    const isSaved = ({ name, text }: Pane): boolean =>
      [...texts].some(([path, saved]) => (name === null || basename(path, '.md') === name) && saved === wordsOf(text));
    const untold = panes.filter((pane) => pane.bar === null && !isSaved(pane));
    return untold.map(
      ({ name, text }) => `${name ?? 'the pane'}=${wordsOf(text)} is in no file, untold (${listed(texts)})`,
    );
  }

  async #faults(): Promise<string[]> {
    const desk = this.#desk;
    const [panes, texts] = [await desk.panes(), this.#texts()];
    const faults = this.#untoldIn(panes, texts);
    const over = panes.filter(({ bar }) => bar !== null && OVER.test(bar)).map(({ bar, text }) => `${text}: ${bar}`);
    if (await desk.saysOfAll()) over.push('of all pages');
    if (over.length > 0) faults.push(`a trouble that is over is still told: ${over.join(', ')} (${listed(texts)})`);
    for (const [path, text] of texts)
      if (new Set(text).size < text.length) faults.push(`a word stands twice in ${path}`);

    faults.push(...this.#misplaced(texts), ...this.#otherwise(texts));

    const inFiles = [...texts.values()].join('');
    const missing = [...this.#typed.keys()].filter((word) => !inFiles.includes(word) && !this.#removed.has(word));
    if (missing.length > 0) {
      const shown = panes.map(({ text, bar }) => (bar === null ? '' : text)).join('');
      const elsewhere = desk.trash() + desk.kept() + shown + (await this.#history());
      for (const word of missing) if (!elsewhere.includes(word)) faults.push(`${word} is lost`);
    }
    return faults;
  }

  #misplaced(texts: ReadonlyMap<string, string>): string[] {
    return [...texts].flatMap(([path, text]) =>
      Array.from(text).flatMap((word) => {
        const known = Array.from(this.#typed.get(word) ?? '').find((other) => this.#written.has(other));
        const home = known && this.#written.get(known)!;
        return home && !this.#kin.areKin(home, path) ? [`${word} was typed in ${home} and is in ${path}`] : [];
      }),
    );
  }

  #otherwise(texts: ReadonlyMap<string, string>): string[] {
    return this.#other.shown().flatMap(({ path, text }) => {
      const saved = texts.get(path.slice(this.#folder.length + 1));
      return saved === wordsOf(text)
        ? []
        : [`the second window shows ${wordsOf(text)} for ${path}, which says ${saved}`];
    });
  }

  async #history(): Promise<string> {
    // An engine that goes or comes at this moment answers nothing. The next look asks again.
    const answer = await Promise.race([this.#desk.ask('checkpoint.list', {}), pause(ANSWER_MS)]);
    return answer?.checkpoints.map(({ before, after }) => before + after).join('\n') ?? '';
  }
}

const listed = (texts: ReadonlyMap<string, string>): string =>
  Array.from(texts, ([path, text]) => `${path}=${text}`).join(' ');
