import { appendFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Actor } from '@corvelane/protocol';
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { type EngineClient, engineContract } from '@corvelane/protocol/ipc/contract/engine';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { openApp, type RunningApp } from '../running-app.ts';
import { Account } from './account.ts';
import { childOf } from './child-of.ts';
import { openInEditor, type SecondEditor } from './second-editor.ts';
import { portThrough } from './window-port.ts';

export type Kill = 'engine' | 'browser' | 'engine, then browser';

const scout: Actor = { kind: 'agent', id: 'agt_scout', displayName: 'Scout' };
const [SHARED, AGENTS, PROGRAMS] = ['Roadmap', 'Agent', 'Weekly notes'];
/** The screen that the window starts with has an editor too. */
const TEXT = 'cvl-editor-host .cm-content';

/** What reaches the engine through the window, and ends with either of them. */
interface Connected {
  readonly ask: EngineClient;
  readonly editor: SecondEditor;
  /** A killed engine answers nothing, not even with a failure. */
  readonly killed: PromiseWithResolvers<null>;
}

/**
 * A person types at the top of a page in the window and a second editor at its end, an agent writes there and in a page
 * of its own, and another program in one that is open, while processes are killed. Answers what became of every word.
 */
export async function writeThroughKills(
  kills: AsyncIterable<Kill> | Iterable<Kill>,
): Promise<ReturnType<Account['settle']>> {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-endure-'));
  const file = (page: string): string => join(folder, 'Acme/Data', `${page}.md`);
  const account = new Account();
  const end = new AbortController();
  const hands = new Mutex();
  let app: RunningApp = await openApp({ folder });
  /** The window, from when the cursor is in its page until it is killed. */
  let typingIn: RunningApp['page'] | null = null;
  let connected: Connected | null = null;

  async function connect(): Promise<void> {
    const port = await portThrough(app.page);
    const ask = rpcClientOf(engineContract, port);
    await ask['doc.open']({ path: `${PROGRAMS}.md` });
    connected = { ask, editor: await openInEditor({ ask, port }, `${SHARED}.md`), killed: Promise.withResolvers() };
    await account.nextWords();
  }
  function disconnect(): void {
    connected?.killed.resolve(null);
    connected = null;
  }

  /** A word counts once the window has drawn after it, whether or not it shows the word. */
  async function person(): Promise<void> {
    const page = typingIn;
    if (!page) return;
    const word = account.next('person');
    try {
      await hands.run(() => page.keyboard.type(`${word} `));
      const at = Date.now();
      await page.evaluate(() => new Promise(requestAnimationFrame));
      if (typingIn === page) account.wrote('person', word, at);
    } catch (error) {
      if (typingIn === page) throw error;
    }
  }
  async function secondEditor(): Promise<void> {
    if (!connected) return;
    const { ask, editor, killed } = connected;
    const [word, at] = [account.next('editor'), Date.now()];
    editor.type(`${word}\n`);
    // With its next answer the engine has heard of the word.
    if (!(await Promise.race([ask['tag.list']({}), killed.promise]))) return;
    account.wrote('editor', word, at);
    account.answered(Date.now() - at);
  }
  async function agent(): Promise<void> {
    if (!connected) return;
    const word = account.next('agent');
    // Seldom in the shared page: each of its writes saves what the others have typed there.
    const path = `${Math.random() < 0.05 ? SHARED : AGENTS}.md`;
    const writing = connected.ask['file.write']({ path, content: `${word}\n`, actor: scout, append: true });
    if (await Promise.race([writing, connected.killed.promise])) account.wrote('agent', word);
  }
  async function program(): Promise<void> {
    const word = account.next('program');
    appendFileSync(file(PROGRAMS), `${word}\n`);
    account.wrote('program', word);
  }

  /** A writer's failure ends the run. */
  async function keepWriting(write: () => Promise<void>, everyMs: number): Promise<void> {
    for (; !end.signal.aborted; await pause(Math.random() * 2 * everyMs)) {
      await write().catch((error: unknown) => end.abort(error));
    }
  }

  async function openPage(): Promise<void> {
    const { page } = app;
    page.setDefaultTimeout(20_000);
    await page.getByRole('treeitem', { name: SHARED, exact: true }).click();
    await page.locator(TEXT).click();
    await page.keyboard.press('Control+Home');
    typingIn = page;
    await connect();
  }

  async function killEngine(): Promise<void> {
    process.kill(childOf(app.pid, 'corvelane-engine'), 'SIGKILL');
    account.engineKilled();
    disconnect();
    await pause(500 + Math.random() * 1500);
  }
  /** The person types on while the engine comes back. Nobody else has changed the page, so there is nothing to choose. */
  async function reopenEngine(): Promise<void> {
    const { page } = app;
    const [typed] = await account.nextWords(['person']);
    // Not while a word is being typed, whose letters would go to the button.
    await hands.run(async () => {
      await page.getByRole('button', { name: 'Reopen workspace' }).click();
      await page.locator(TEXT).focus();
    });
    const choice = page.getByRole('button', { name: 'Keep mine' });
    for (const latest = Date.now() + 30_000; !readFileSync(file(SHARED), 'utf8').includes(typed!); await pause(50)) {
      if (Date.now() > latest) throw new Error(`${typed} was typed while the engine was away, and is not saved`);
      if (await choice.isVisible()) throw new Error('The window says that somebody else has changed the page');
    }
    account.engineBack();
    await connect();
  }
  async function killBrowser(): Promise<void> {
    process.kill(childOf(app.pid, 'remote-debugging-pipe'), 'SIGKILL');
    account.windowKilled(connected?.editor.text() ?? null);
    typingIn = null;
    disconnect();
    await app.close();
    app = await openApp({ folder });
    await openPage();
  }

  try {
    const writers = [
      keepWriting(person, 20),
      keepWriting(secondEditor, 150),
      keepWriting(agent, 150),
      keepWriting(program, 100),
    ];
    await openPage();
    for await (const kill of kills) {
      end.signal.throwIfAborted();
      if (kill !== 'browser') await killEngine();
      await (kill === 'engine' ? reopenEngine() : killBrowser());
    }
    end.signal.throwIfAborted();
    end.abort();
    await Promise.all(writers);
    await app.close();
    return account.settle([SHARED, AGENTS, PROGRAMS].map((page) => readFileSync(file(page), 'utf8')));
  } catch (error) {
    const picture = resolve('dist/endure.png');
    await app.page.screenshot({ path: picture }).catch(() => undefined);
    throw new Error(`The run broke off. The window at that moment: ${picture}\n${app.log()}`, {
      cause: end.signal.reason ?? error,
    });
  } finally {
    end.abort();
    disconnect();
    await app.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
