import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Actor } from '@corvelane/protocol';
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { type EngineClient, engineContract } from '@corvelane/protocol/ipc/contract/engine';
import { Mutex } from '@corvelane/storage/mutex';
import { openApp, type RunningApp } from '../running-app.ts';
import { Account } from './account.ts';
import { openInEditor, type SecondEditor } from './second-editor.ts';
import { portThrough } from './window-port.ts';

export type Kill = 'engine' | 'browser' | 'engine, then browser';

const scout: Actor = { kind: 'agent', id: 'agt_scout', displayName: 'Scout' };
const SHARED = 'Roadmap';

/** What reaches the engine through the window, and ends with either of them. */
interface Connected {
  readonly ask: EngineClient;
  readonly editor: SecondEditor;
}

/**
 * A person types in the window, a second editor in the same page, an agent and another program in pages of their own,
 * while processes are killed. Answers what became of every word.
 */
export async function writeThroughKills(
  kills: AsyncIterable<Kill> | Iterable<Kill>,
): Promise<ReturnType<Account['settle']>> {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-endure-'));
  const file = (page: string): string => join(folder, 'Acme/Data', `${page}.md`);
  const account = new Account();
  const end = new AbortController();
  const hands = new Mutex();
  let app: RunningApp | null = await openApp({ folder });
  let connected: Connected | null = null;

  const connect = async (page: RunningApp['page']): Promise<void> => {
    const port = await portThrough(page);
    const ask = rpcClientOf(engineContract, port);
    connected = { ask, editor: await openInEditor({ ask, port }, `${SHARED}.md`) };
  };

  async function person(): Promise<void> {
    const page = app?.page;
    if (!page || !(await page.evaluate(() => document.activeElement?.matches('.cm-content')))) return;
    const [word, at] = [account.next('person'), Date.now()];
    await hands.run(() => page.keyboard.type(`${word} `));
    const seen = await page.locator('.cm-content').first().innerText({ timeout: 1000 });
    // Only this window knows what was typed while it had no engine.
    if (app?.page === page && seen.split(/\s+/).includes(word)) account.wrote('person', word, at);
  }
  async function secondEditor(): Promise<void> {
    const now = connected;
    if (!now) return;
    const [word, at] = [account.next('editor'), Date.now()];
    now.editor.type(`${word}\n`, 0);
    await now.ask['page.read']({ path: `${SHARED}.md` }); // by then the engine has heard of it
    account.wrote('editor', word, at);
  }
  async function agent(): Promise<void> {
    if (!connected) return;
    const [word, at] = [account.next('agent'), Date.now()];
    await connected.ask['file.write']({ path: 'Agent.md', content: `${word}\n`, actor: scout, append: true });
    account.wrote('agent', word, at);
  }
  async function program(): Promise<void> {
    const word = account.next('program');
    appendFileSync(file('Weekly notes'), `${word}\n`);
    account.wrote('program', word, Date.now());
  }

  /** One word after another, each given up when its window or engine was killed under it. */
  async function keepWriting(write: () => Promise<void>, everyMs: number): Promise<void> {
    while (!end.signal.aborted) {
      await Promise.race([write().catch(() => undefined), pause(3000, undefined, { ref: false })]);
      await pause(everyMs);
    }
  }

  /** Not while a word is being typed, whose letters would become shortcuts. */
  const goToEnd = (page: RunningApp['page']): Promise<void> =>
    hands.run(async () => {
      await page.locator('.cm-content').first().click();
      await page.keyboard.press('Control+End');
    });

  async function openPage({ page }: RunningApp): Promise<void> {
    page.setDefaultTimeout(20_000);
    await page.getByRole('treeitem', { name: SHARED, exact: true }).click();
    await goToEnd(page);
    await connect(page);
  }

  async function killEngine({ pid }: RunningApp): Promise<void> {
    process.kill(childOf(pid, 'corvelane-engine'), 'SIGKILL');
    account.engineKilled();
    connected = null;
    await pause(500 + Math.random() * 1500);
  }
  async function reopenEngine({ page }: RunningApp): Promise<void> {
    await goToEnd(page);
    await person();
    const typed = (await page.locator('.cm-content').first().innerText()).trim().split(/\s+/).at(-1)!;
    await page.getByRole('button', { name: 'Reopen workspace' }).click();
    await seeSaved(page, typed);
    await connect(page);
    account.engineBack();
    await goToEnd(page);
  }
  /** Waits as a careful person does, who also chooses when the file had changed meanwhile. */
  async function seeSaved(page: RunningApp['page'], typed: string): Promise<void> {
    const mine = page.getByRole('button', { name: 'Keep mine (replaces the file on disk)' });
    for (const latest = Date.now() + 30_000; !readFileSync(file(SHARED), 'utf8').includes(typed); await pause(50)) {
      if (Date.now() > latest) throw new Error(`${typed} was typed while the engine was away, and is not saved`);
      if (await mine.isVisible()) await mine.click();
    }
  }
  async function killBrowser(running: RunningApp): Promise<void> {
    process.kill(childOf(running.pid, 'remote-debugging-pipe'), 'SIGKILL');
    account.windowKilled();
    [app, connected] = [null, null];
    await running.close();
    const again = await openApp({ folder });
    account.engineBack();
    await openPage(again);
    app = again;
  }

  try {
    await openPage(app);
    const writers = [
      keepWriting(person, 20),
      keepWriting(secondEditor, 150),
      keepWriting(agent, 150),
      keepWriting(program, 100),
    ];
    for await (const kill of kills) {
      if (kill !== 'browser') await killEngine(app!);
      if (kill === 'engine') await reopenEngine(app!);
      else await killBrowser(app!);
    }
    end.abort();
    await Promise.all(writers);
    await app!.close();
    return account.settle([SHARED, 'Agent', 'Weekly notes'].map((page) => readFileSync(file(page), 'utf8')));
  } catch (error) {
    const picture = join(tmpdir(), 'corvelane-endure.png');
    await app?.page.screenshot({ path: picture }).catch(() => undefined);
    throw new Error(`The run broke off. The window at that moment: ${picture}`, { cause: error });
  } finally {
    end.abort();
    await app?.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

function childOf(pid: number, words: string): number {
  const [found] = execFileSync('pgrep', ['-f', '-P', String(pid), '--', words], { encoding: 'utf8' }).split('\n');
  return Number(found);
}
