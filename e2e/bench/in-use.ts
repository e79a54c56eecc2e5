import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Actor } from '@corvelane/protocol';
import type { Bridge } from '@corvelane/shared/bridge';
import { askEngine, portIn } from '../ask-engine.ts';
import { openApp, type RunningApp } from '../running-app.ts';
import { installPlugin, READING_LIST } from '../sample-plugins.ts';
import { type StandInCloud, startCloud } from '../stand-ins/cloud/cloud.ts';
import { type ConnectorServer, startConnectorServer } from '../stand-ins/connector-server.ts';
import { type Figure, median, show } from './figure.ts';
import { mb, settledProcesses, together } from './memory.ts';
import { application, bareBrowser, startsInTurns } from './start.ts';
import { measureTyping } from './typing.ts';

/**
 * Exists only in the page: the callback given to evaluate runs there, not in this process.
 */
declare const corvelane: Pick<Bridge, 'account'>;

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };
const TASKS = 200;
const SEARCHES = 51;

/**
 * What people feel once everything is in use: tasks that wait for their time, a plugin that listens in the editor, a
 * connector, and a folder that follows the cloud.
 */
export async function measureInUse(): Promise<string[]> {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-in-use-'));
  const [cloud, server] = await Promise.all([startCloud(), startConnectorServer()]);
  const env = {
    ...cloud.browser.env,
    CORVELANE_CLOUD_API: cloud.address,
    CORVELANE_CLOUD_SITE: cloud.site,
    CORVELANE_PERSONAL_ROOT: join(folder, 'personal'),
  };
  // Each call opens the same folder with the same environment, so a later application finds what
  // the first one was put to use with.
  const open = (): Promise<RunningApp> => openApp({ folder, env });
  try {
    // Has to come first, and closes its application before it returns, so that the starts below
    // have the folder to themselves.
    await putToUse(await open(), cloud, server);
    // The medians come back in the order of the subjects: the bare browser first, then the
    // application.
    const [bareMs = 0, ms = 0] = await startsInTurns([
      bareBrowser(join(folder, 'bare')),
      application(folder, 'frame', env),
    ]);
    const start: Figure = { name: 'the start, to a frame that takes commands', ms, bareMs, target: { times: 2 } };
    const beside = await besideUnused(open);
    const figures = [start, ...(await measureTyping(open)), beside.search];
    return [
      ...figures.map((figure) => show({ ...figure, name: `with everything in use, ${figure.name}` })),
      `${mb(beside.moreBytes)} more than with nothing in use`,
    ];
  } finally {
    await Promise.all([cloud.close(), server.close()]);
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function putToUse(app: RunningApp, cloud: StandInCloud, server: ConnectorServer): Promise<void> {
  const { page } = app;
  try {
    for (let at = 0; at < TASKS; at++) {
      // Task 75 gets "15 10 * * 6", so the 200 tasks share sixty different schedules.
      const schedule = `${at % 60} 10 * * 6`;
      await askEngine(page, 'task.create', { name: `Look after lamp ${at}`, prompt: 'Look after it.', schedule });
    }
    await installPlugin(page, READING_LIST, 'Reading list');
    const { ids } = await askEngine(page, 'connector.create', {
      custom: { name: 'Warehouse', url: `${server.origin}/mcp` },
    });
    // Creating a connector does not show that it answers, so it is tested before anything is
    // measured with it.
    const { ok } = await askEngine(page, 'connector.test', { id: ids[0]! });
    if (!ok) throw new Error('The connector does not answer.');
    await page.evaluate(() => corvelane.account.signIn());
    const { id: workspaceId } = await cloud.workspace();
    // A preview that fails counts as "not yet" and is asked for again, since the sign-in may not
    // have reached the engine.
    await until(() => askEngine(page, 'cloud.preview', { workspaceId }).then(Boolean, () => false));
    await askEngine(page, 'cloud.connect', { workspaceId, name: 'Studio' });
    // Nothing may be left to send when the application closes, or the measured starts would have
    // to catch up on it.
    await until(async () => (await askEngine(page, 'cloud.status', {})).pending === 0);
  } finally {
    await app.close();
  }
}

/**
 * Asks at once and then after each pause of 100 ms. The 301st "no" throws, so the pauses add up to
 * 30 seconds, and the time of the questions comes on top.
 */
async function until(isSo: () => Promise<boolean>): Promise<void> {
  for (let waited = 0; !(await isSo()); waited++) {
    if (waited === 300) throw new Error('The folder did not come to follow the cloud.');
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

/** Beside an application on the same pages in which nothing of all that is in use. */
async function besideUnused(open: () => Promise<RunningApp>): Promise<{ search: Figure; moreBytes: number }> {
  // The order matters below: the first application is the one in use, the second has nothing in
  // use.
  const apps = await Promise.all([open(), openApp()]);
  try {
    // The tasks of the other are pages, too.
    for (let at = 0; at < TASKS; at++) {
      const path = `Data/Look after lamp ${at}.md`;
      // Writes them as plain pages, so that both searches go through a like number of pages and
      // the difference lies in what is in use.
      await askEngine(apps[1].page, 'page.write', { path, markdown: 'Look after it.\n', actor: ada });
    }
    const [ms = 0, bareMs = 0] = await searchesInTurns(apps);
    // Both are left to settle at the same time, after the searches, so each has done the same work
    // when its memory is read.
    const bytes = await Promise.all(apps.map(async (app) => together(await settledProcesses(app))));
    // A positive number of bytes means that the application in use holds more.
    return {
      search: { name: 'a search, beside one with nothing in use', ms, bareMs, target: { times: 2 } },
      moreBytes: bytes[0]! - bytes[1]!,
    };
  } finally {
    await Promise.all(apps.map((app) => app.close()));
  }
}

/** From the window's question to the engine's answer; the median for each application. */
async function searchesInTurns(apps: readonly RunningApp[]): Promise<number[]> {
  const ports = await Promise.all(apps.map(({ page }) => portIn(page)));
  const times = apps.map((): number[] => []);
  for (let round = 1; round <= SEARCHES; round++) {
    // The applications take turns within a round, so a slow spell of the machine falls on both.
    // The round serves as the id of the question, which is therefore different each time on a
    // port.
    for (const [at, port] of ports.entries()) times[at]!.push(await port.evaluate(searchOnce, round));
  }
  return times.map(median);
}

/** Runs in the page. */
async function searchOnce(port: MessagePort, id: number): Promise<number> {
  // The listener is in place before the question is sent, so a quick answer cannot be missed. It
  // passes over messages with another id and removes itself after its own, or listeners would pile
  // up over the rounds.
  const answered = new Promise<void>((resolve) => {
    port.addEventListener('message', function hear({ data }) {
      if (data?.id !== id) return;
      port.removeEventListener('message', hear);
      resolve();
    });
  });
  // A port with a listener from addEventListener holds its messages back until it is started; only
  // setting onmessage starts it by itself.
  port.start();
  const began = performance.now();
  port.postMessage({ rpc: 'req', id, method: 'search.query', params: { query: 'launch plan' } });
  await answered;
  return performance.now() - began;
}
