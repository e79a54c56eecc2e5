import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CDPSession, Page } from 'playwright-core';
import { openApp, type RunningApp } from '../../running-app.ts';
import { childOf } from '../child-of.ts';

/** What a pane shows. */
export interface Pane {
  /** The name on its tab; null while it is the only pane. */
  readonly name: string | null;
  readonly text: string;
  /** Why the text is not in its file, as the person reads it. */
  readonly bar: string | null;
}

export interface Typed {
  readonly word: string;
  readonly path: string;
}

const PANES = 'cvl-editor-island';

/** A running application with two panes side by side, and somebody's hands on its keyboard. */
export class Desk {
  readonly app: RunningApp;
  readonly page: Page;
  readonly #keyboard: CDPSession;
  readonly #keptTexts: string;
  #hasEngine = true;

  private constructor(app: RunningApp, keyboard: CDPSession, keptTexts: string) {
    this.app = app;
    this.page = app.page;
    this.#keyboard = keyboard;
    this.#keptTexts = keptTexts;
  }

  static async open(): Promise<Desk> {
    const app = await openApp();
    app.page.setDefaultTimeout(20_000);
    const keyboard = await app.page.context().newCDPSession(app.page);
    return new Desk(app, keyboard, join(app.workspace, '../user-data/kept-texts'));
  }

  close = (): Promise<void> => this.app.close();

  /** Shows a page in the active pane. */
  async show(path: string): Promise<void> {
    await this.page.evaluate((hash) => (location.hash = hash), `#/page/${encodeURIComponent(path)}`);
  }

  /** Shows two pages side by side. */
  async showBoth(left: string, right: string): Promise<void> {
    const panes = this.page.locator(PANES);
    await this.show(left);
    await panes.locator('.cm-content').first().waitFor();
    if ((await panes.count()) < 2) {
      await this.page.getByRole('button', { name: 'More actions' }).first().click();
      await this.page.getByRole('menuitem', { name: 'Open to the right' }).click();
      await panes.nth(1).locator('.cm-content').waitFor();
    }
    await this.focus(0);
    await this.show(left);
    await this.#shows(0, left);
    await this.focus(1);
    await this.show(right);
    await this.#shows(1, right);
  }

  async #shows(at: number, path: string): Promise<void> {
    const name = path.slice(path.lastIndexOf('/') + 1, -'.md'.length);
    const tab = this.page.locator(PANES).nth(at).getByRole('tab', { name, exact: true, selected: true });
    await tab.waitFor();
    await this.page.locator(PANES).nth(at).locator('.cm-content').waitFor();
  }

  /** Puts the cursor into a pane. Answers whether there is one with a text. */
  focus(at: number): Promise<boolean> {
    return this.page.evaluate(
      ([panes, place]) => {
        const text = document.querySelectorAll(panes)[place]?.querySelector<HTMLElement>('.cm-content');
        text?.focus();
        return text !== undefined && text !== null;
      },
      [PANES, at] as const,
    );
  }

  /** Presses one key, whose letter is a word of its own. Null where no editor has heard it. */
  async type(at: number, word: string): Promise<Typed | null> {
    if (!(await this.focus(at))) return null;
    await this.page.evaluate(() => {
      const hear = ({ target }: Event): void => {
        const isHeard = target instanceof Element && target.closest('.cm-content') !== null;
        Object.assign(globalThis, { heardAt: isHeard ? location.hash : null });
      };
      Object.assign(globalThis, { heardAt: null });
      addEventListener('keydown', hear, { capture: true, once: true });
    });
    await this.#keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key: word, text: word });
    await this.#keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', key: word });
    const heardAt = await this.page.evaluate(() => (globalThis as { heardAt?: string | null }).heardAt ?? null);
    return heardAt === null ? null : { word, path: decodeURIComponent(heardAt.replace('#/page/', '')) };
  }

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

  /** What a person does who reads that the engine has stopped. */
  async startEngine(): Promise<void> {
    if (this.#hasEngine) return;
    const reopen = this.page.getByRole('button', { name: 'Reopen workspace' }).first();
    await reopen.click();
    await reopen.waitFor({ state: 'hidden' });
    this.#hasEngine = true;
  }

  async reload(): Promise<void> {
    await this.page.reload();
    await this.page.locator('cvl-frame').waitFor();
  }

  /** What this device keeps of texts that are in no file. */
  kept = (): string => textsBelow(this.#keptTexts, (name) => name.endsWith('.json'));
  trash = (): string => textsBelow(join(this.app.workspace, '.corvelane/trash'), (name) => !name.endsWith('.ydoc'));
}

function textsBelow(folder: string, isText: (name: string) => boolean): string {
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
    return readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}
