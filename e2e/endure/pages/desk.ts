import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { CDPSession, Locator, Page } from 'playwright-core';
import { vi } from 'vitest';
import type { EngineContract, EngineMethod, ParamsOf, ResultOf, RpcPort } from '@corvelane/protocol';
import { decodeText } from '@corvelane/storage';
import { askEngine } from '../../ask-engine.ts';
import { openApp, type RunningApp } from '../../running-app.ts';
import { childOf } from '../child-of.ts';
import { portThrough } from '../window-port.ts';
import { mountSmallDisk, type SmallDisk } from '../small-disk.ts';
import { awakeMs } from './awake.ts';

/** What a pane shows. */
export interface Pane {
  /** The name on its tab; null while it is the only pane. */
  readonly name: string | null;
  readonly text: string;
  /** Why the text is not in its file, as the person reads it. */
  readonly bar: string | null;
}

/** What may be wrong with the folder of the workspace. */
export type Trouble = 'full' | 'read-only' | 'away';

/** Far longer than anything takes: it ends what hangs. */
const PATIENCE = { timeout: 120_000 };
const PANES = 'cvl-editor-island';

/** An application with two panes side by side, in which somebody types. */
export interface Desk {
  /** The folder of the workspace. */
  readonly workspace: string;
  readonly hasEngine: boolean;
  readonly trouble: Trouble | null;

  suffer(trouble: Trouble): void;
  mend(): void;
  /** Before its n-th lasting step from now, where that can be told. */
  killEngine(afterSteps?: number): void;
  startEngine(): Promise<void>;
  engineIsBack(): Promise<void>;
  reload(): Promise<void>;
  /** Ends with the engine, and with the window. */
  openPort(): Promise<RpcPort>;
  ask<Method extends EngineMethod>(
    method: Method,
    params: ParamsOf<EngineContract, Method>,
  ): Promise<ResultOf<EngineContract, Method>>;

  /** Shows pages side by side, each known by its text: pages of other folders have the same names. */
  showBoth(pages: readonly { path: string; text: string }[]): Promise<void>;
  /** Shows a page in the active pane. */
  show(path: string): Promise<void>;
  /** Puts the cursor into a pane. Answers whether there is one with a text. */
  focus(at: number): Promise<boolean>;
  /**
   * Types a word of one letter. Answers the text in which it was typed, as it was before; null where no page has heard it.
   */
  type(at: number, word: string): Promise<string | null>;
  panes(): Promise<Pane[]>;
  /** What is said for all pages at once. */
  saysOfAll(): Promise<boolean>;

  /** What this device keeps of texts that are in no file. */
  kept(): string;
  /** The pages of those texts, below a folder. */
  keptPaths(folder: string): string[];
  /** Settles it for the editor, where somebody has to choose. */
  keepMine(): Promise<void>;
  trash(): string;
}

/** The whole application in a browser, and somebody's hands on its keyboard. */
export class BrowserDesk implements Desk {
  readonly app: RunningApp;
  readonly page: Page;
  readonly #keyboard: CDPSession;
  readonly #folder: string;
  /** Null for whoever may not mount one: the disk is always well then. */
  readonly #disk: SmallDisk | null;
  #hasEngine = true;
  #trouble: Trouble | null = null;

  private constructor(app: RunningApp, keyboard: CDPSession, folder: string, disk: SmallDisk | null) {
    this.app = app;
    this.page = app.page;
    this.#keyboard = keyboard;
    this.#folder = folder;
    this.#disk = disk;
  }

  /** With a small disk, the workspace alone is on it: this device has room for texts that are in no file. */
  static async open(megabytes = 0): Promise<BrowserDesk> {
    const folder = mkdtempSync(join(tmpdir(), 'corvelane-pages-'));
    const disk = megabytes > 0 ? mountSmallDisk(megabytes) : null;
    if (megabytes > 0 && !disk) console.log('Nobody may mount a small disk here, so none fills or cannot be written.');
    const app = await openApp({ folder, workspace: join(disk?.folder ?? folder, 'Acme') });
    app.page.setDefaultTimeout(PATIENCE.timeout);
    return new BrowserDesk(app, await app.page.context().newCDPSession(app.page), folder, disk);
  }

  async close(): Promise<void> {
    this.mend();
    await this.app.close();
    this.#disk?.remove();
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }

  get workspace(): string {
    return this.app.workspace;
  }
  get hasEngine(): boolean {
    return this.#hasEngine;
  }
  get trouble(): Trouble | null {
    return this.#trouble;
  }

  /** One trouble at a time. */
  suffer(trouble: Trouble): void {
    if (this.#trouble || (trouble !== 'away' && !this.#disk)) return;
    this.#trouble = trouble;
    if (trouble === 'full') this.#disk?.fill();
    else if (trouble === 'read-only') this.#disk?.setReadOnly('Acme/Data');
    else renameSync(this.app.workspace, `${this.app.workspace} away`);
  }

  mend(): void {
    if (this.#trouble === 'full') this.#disk?.makeRoom();
    else if (this.#trouble === 'read-only') this.#disk?.setWritable('Acme/Data');
    else if (this.#trouble === 'away') renameSync(`${this.app.workspace} away`, this.app.workspace);
    this.#trouble = null;
  }

  openPort = (): Promise<RpcPort> => portThrough(this.page);
  ask: Desk['ask'] = (method, params) => askEngine(this.page, method, params);

  async show(path: string): Promise<void> {
    await this.page.evaluate((hash) => (location.hash = hash), `#/page/${encodeURIComponent(path)}`);
  }

  async showBoth(pages: readonly { path: string; text: string }[]): Promise<void> {
    const panes = this.page.locator(PANES);
    if ((await panes.count()) < 2) {
      await this.show(pages[0]!.path);
      // A press in the pane before that would call back the page that is left.
      await panes.locator('.cm-content', { hasText: pages[0]!.text }).first().waitFor();
      // A new file is shown before the list of files has it. Until then it opens in no second pane, or not for long.
      const second = panes.nth(1).locator('.cm-content');
      for (const latest = awakeMs() + 60_000; !(await second.isVisible()) && awakeMs() < latest; await pause(500)) {
        if ((await panes.count()) > 1) continue;
        // A notice may lie over the button.
        await this.page.getByRole('button', { name: 'More actions' }).first().dispatchEvent('click');
        await this.page.getByRole('menuitem', { name: 'Open to the right' }).dispatchEvent('click');
      }
    }
    for (const latest = awakeMs() + 60_000; ; await pause(100)) {
      const shown = await this.panes();
      const wrong = pages.findIndex(({ text }, at) => !shown[at]?.text.includes(text));
      if (wrong < 0) return;
      if (awakeMs() > latest) throw new Error(`${pages[wrong]!.path} does not open: ${JSON.stringify(shown)}`);
      // The pane becomes the active one a moment after it has the focus. Until then the other one takes the page.
      await this.focus(wrong);
      await pause(100);
      await this.show(pages[wrong]!.path);
      // A pane that is given the focus before the page is there goes back to the one that it had.
      const isThere = async (): Promise<boolean> =>
        (await this.panes())[wrong]?.text.includes(pages[wrong]!.text) ?? false;
      for (const patience = awakeMs() + 5000; !(await isThere()) && awakeMs() < patience;) await pause(100);
    }
  }

  focus(at: number): Promise<boolean> {
    return this.page.evaluate(
      ([panes, place]) => {
        const text = document.querySelectorAll(panes)[place]?.querySelector<HTMLElement>('.cm-content');
        // A pane becomes the active one when the cursor comes into it, and it may be there already.
        text?.blur();
        text?.focus();
        return text !== undefined && text !== null;
      },
      [PANES, at] as const,
    );
  }

  /** Presses one key. When the last page closes, whoever types goes on in a message to an agent. */
  async type(at: number, word: string): Promise<string | null> {
    if (!(await this.focus(at))) return null;
    await this.page.evaluate((panes) => {
      const hear = ({ target }: Event): void => {
        const text = target instanceof Element && target.closest(panes) ? target.closest('.cm-content') : null;
        Object.assign(globalThis, { typedInto: text?.textContent ?? null });
      };
      Object.assign(globalThis, { typedInto: null });
      // Not when the key goes down: the editor may close before the letter comes.
      addEventListener('keypress', hear, { capture: true, once: true });
    }, PANES);
    await this.#keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key: word, text: word });
    await this.#keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', key: word });
    return this.page.evaluate(() => (globalThis as { typedInto?: string | null }).typedInto ?? null);
  }

  async saysOfAll(): Promise<boolean> {
    const notices = this.page.locator('cvl-folder-bar .cvl-editor-notice').or(this.#reopen());
    return (await notices.count()) > 0;
  }
  #reopen = (): Locator => this.page.getByRole('button', { name: 'Reopen workspace' });

  panes(): Promise<Pane[]> {
    return this.page.evaluate(
      (panes) =>
        Array.from(document.querySelectorAll(panes), (pane) => ({
          name: pane.querySelector('[role=tab][aria-selected=true]')?.getAttribute('aria-label') ?? null,
          text: pane.querySelector('.cm-content')?.textContent ?? '',
          bar: pane.querySelector('.cvl-editor-notice span')?.textContent ?? null,
        })),
      PANES,
    );
  }

  killEngine(): void {
    if (!this.#hasEngine) return;
    process.kill(childOf(this.app.pid, 'corvelane-engine'), 'SIGKILL');
    this.#hasEngine = false;
  }

  /** What a person does who reads that the engine has stopped. People type on while it starts. */
  async startEngine(): Promise<void> {
    if (this.#hasEngine || this.#trouble) return;
    await this.#reopen().first().click();
    await vi.waitFor(() => childOf(this.app.pid, 'corvelane-engine'), PATIENCE);
    this.#hasEngine = true;
  }

  /** A busy machine may take long to start an engine. The window says so for as long. */
  async engineIsBack(): Promise<void> {
    await this.startEngine();
    await this.#reopen()
      .first()
      .waitFor({ state: 'hidden', ...PATIENCE });
    await this.page.locator('cvl-frame').waitFor(PATIENCE);
  }

  async reload(): Promise<void> {
    await this.page.reload();
    await this.page.locator('cvl-frame, cvl-engine-unavailable').first().waitFor();
  }

  kept = (): string => textsBelow(join(this.#folder, 'user-data/kept-texts'), (name) => name.endsWith('.json'));
  keptPaths(folder: string): string[] {
    const kept = join(this.#folder, 'user-data/kept-texts');
    const names = readdirBelow(kept).filter((name) => name.endsWith('.json'));
    const paths = names.map((name) => /"name":\s*"([^"]*)"/.exec(read(join(kept, name)) ?? '')?.[1] ?? '');
    return paths.filter((path) => path.startsWith(`${folder}/`));
  }
  async keepMine(): Promise<void> {
    const button = this.page.getByRole('button', { name: /^Keep mine/ }).first();
    // A notice may lie over it.
    if (await button.isVisible()) await button.dispatchEvent('click');
  }
  trash = (): string => textsInTrash(this.workspace);
}

export const textsInTrash = (workspace: string): string =>
  textsBelow(join(workspace, '.corvelane/trash'), (name) => !name.endsWith('.ydoc'));

export function textsBelow(folder: string, isText: (name: string) => boolean): string {
  return readdirBelow(folder)
    .filter(isText)
    .map((name) => read(join(folder, name)) ?? '')
    .join('\n');
}

/** The files below a folder, which may be missing. */
export function readdirBelow(folder: string): string[] {
  try {
    return readdirSync(folder, { recursive: true, encoding: 'utf8' });
  } catch {
    return [];
  }
}

/** Null for a file that is not there. */
export function read(file: string): string | null {
  try {
    return decodeText(readFileSync(file));
  } catch {
    return null;
  }
}
