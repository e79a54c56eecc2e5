/*
 * Opens workspaces in new folders through startWorkspace and checks how the services depend on
 * each other: their order, who answers which method, and what a failing part leaves intact. `open`
 * puts replacements into the real list and waits until all services have started, while `tell`
 * changes the secrets of a workspace already running. The ending, the secrets and the log are made
 * anew for each test, and the log takes both console errors and the notes of the tests.
 */
import { mkdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PersonalFolder } from '@corvelane/core/sync/personal-folder';
import type { SyncSession } from '@corvelane/core/sync/state';
import type { EngineEvent, FileSettings, ModelInfo } from '@corvelane/protocol';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { Ending } from '@corvelane/shared/ending';
import type { WorkerSecrets } from '@corvelane/shared/engine-messages';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { workspaceServices } from '../services.ts';
import { personalFolderBy } from '../services/cloud/personal-folder.ts';
import { modelsBy } from '../services/models/service.ts';
import { ShellMessages } from '../shell/messages.ts';
import { Secrets } from '../shell/secrets.ts';
import { initMessage, newFolder, noSecrets } from '../test/running-engine.ts';
import { startWorkspace } from './start-workspace.ts';
import { ANSWERED_AT_ONCE } from '../windows/windows.ts';
import type { Service, Services } from './workspace.ts';

const signIn = { api: 'https://cloud.test', userId: 'u1', cookie: 'cookie-1', appVersion: '1' };
const model = (id: string): ModelInfo => ({ id, label: id });

let ending: Ending;
let secrets: Secrets;
let log: string[];
beforeEach(() => {
  ending = new Ending();
  secrets = new Secrets();
  log = [];
  // Keeps the first argument alone, so tests compare the message without the error behind it. An
  // unexpected error shows up wherever the whole log is compared.
  vi.spyOn(console, 'error').mockImplementation((what: string) => void log.push(what));
});
afterEach(async () => {
  // Before the mocks go, so that what the ending reports still lands in `log`.
  await ending.run();
  vi.restoreAllMocks();
});

const tell = (next: Partial<WorkerSecrets>): void => secrets.replace({ ...noSecrets, ...next });

/** With what all services answer. */
async function open(own: Partial<Services> = {}) {
  // A replaced key keeps its place in the spread, so services start in the order of the real list,
  // whatever the order in `own`.
  const services = { ...workspaceServices, ...own };
  const around = { services, shell: new ShellMessages(), secrets, ending };
  const { workspace, handlers } = await startWorkspace(initMessage(newFolder()), around);
  return { workspace, handlers: await handlers };
}

const noting = (what: string) => () => void log.push(what);

/** The same service, which says when it starts and ends. */
const watched =
  <T>(name: string, load: () => Promise<Service<T>>) =>
  async (): Promise<Service<T>> => {
    const service = await load();
    return {
      ...service,
      start(workspace, started) {
        log.push(`${name} starts`);
        // Added before the service can add anything itself. As the ending runs in reverse, this
        // line is logged after the service's own parts have ended.
        started.add(name, noting(`${name} ends`));
        return service.start!(workspace, started);
      },
    };
  };

test('services start in the order of their list and end in reverse', async () => {
  const { cloud, threads, tasks } = workspaceServices;
  const { workspace } = await open({
    tasks: watched('tasks', tasks),
    cloud: watched('cloud', cloud),
    threads: watched('threads', threads),
    personalFolder: async () =>
      personalFolderBy(() =>
        Promise.resolve({
          engine: { events: new Emitter<EngineEvent>() },
          signIn: async (next: SyncSession | null) => void log.push(`own folder as ${next?.userId}`),
          stop: async () => noting('own folder ends')(),
        } as unknown as PersonalFolder),
      ),
  });
  // Added after all services, so it ends before them, as a window must that still uses them.
  ending.add('a window', noting('the window ends'));
  // Nobody has an account whose folder it could be.
  expect(await workspace.personalFolder.opened).toBeNull();
  tell({ cloudSession: signIn });
  await workspace.personalFolder.opened;
  await ending.run();
  // When and how often the folder is told of a session is left open here; that it heard of `u1` is
  // checked below.
  expect(log.filter((line) => !line.startsWith('own folder as'))).toEqual([
    'cloud starts',
    'threads starts',
    'tasks starts',
    'the window ends',
    'tasks ends',
    'threads ends',
    'cloud ends',
    'own folder ends',
  ]);
  expect(log).toContain('own folder as u1');
});

test('a service that asks for one after it is told so, and agents are answered as windows are', async () => {
  const early = vi.fn();
  const found = { connector: null, path: 'Wiki.md', name: 'Wiki', problem: null };
  const { start } = await workspaceServices.connectors();
  const { workspace, handlers } = await open({
    // Has neither `start` nor `handlers`, so nobody answers `template.index`, even when all have
    // started.
    templates: async () => ({}),
    connectors: async () => ({
      start(unfinished) {
        expect(() => unfinished.tasks).toThrow('"tasks" has not started; it stands later in the list of services');
        // The client exists before the services do, but has no answer from `tasks` yet. The
        // rejection is caught here and looked at once everything is open.
        unfinished.client['task.list']({}).catch(early);
        return start!(unfinished, ending);
      },
      // Handlers are made after the last start, so this one may use `tasks`, which threw in
      // `start` above.
      handlers: ({ tasks }) => ({
        'connector.list': () => ({ connectors: tasks.scheduler ? [found] : [] }),
      }),
    }),
  });
  expect(early).toHaveBeenCalledWith(expect.objectContaining({ code: 'not_available' }));
  const { client } = workspace;
  expect(await client['connector.list']({})).toEqual(await handlers['connector.list']!({}));
  // The same client that refused this during the start: the answers of the services were added to
  // the object it looks them up in.
  expect(await client['task.list']({})).toEqual({ tasks: [], orphans: [], broken: [] });
  await expect(client['template.index']({})).rejects.toMatchObject({ code: 'not_available' });
});

test('what came into the folder before it was opened is no news', async () => {
  const root = newFolder();
  const write = (name: string): void => {
    mkdirSync(join(root, 'Data'), { recursive: true });
    writeFileSync(join(root, 'Data', name), name);
  };
  write('Before.md');
  // The clock tells whole milliseconds, the disk parts of them.
  const { ctimeMs } = statSync(join(root, 'Data/Before.md'));
  // startWorkspace takes `Date.now()` as the moment from which changes count. A file changed at
  // 1000.7 would seem newer than a start at 1000, so this waits for 1001.
  await vi.waitFor(() => expect(Date.now()).toBeGreaterThan(ctimeMs), { interval: 1 });
  // With no services to start, nothing but the pause holds back the watcher's first look.
  const around = { services: {} as Services, shell: new ShellMessages(), secrets, ending };
  const { workspace } = await startWorkspace(initMessage(root), around);
  let told = '';
  workspace.engine.events.on((event) => void (told += JSON.stringify(event)));
  for (const name of ['First.md', 'Second.md']) {
    write(name);
    // oxlint-disable-next-line no-await-in-loop -- all that the first look finds is told before the second
    await vi.waitFor(() => expect(told).toContain(name), 20_000);
  }
  expect(told).not.toContain('Before.md');
});

test('no method is answered by two services, nor by any when windows need it before they have started', async () => {
  const { workspace } = await open();
  const services = await Promise.all(
    Object.values<() => Promise<Service<unknown>>>(workspaceServices).map((load) => load()),
  );
  // startEach merges all handlers into one object, where a second answer to a method would
  // silently replace the first.
  const answered = services.flatMap(({ handlers }) => Object.keys(handlers?.(workspace) ?? {}));
  // A name that occurs twice makes the left list longer than its set: `a, a, b` against `a, b`.
  expect([...answered, ...ANSWERED_AT_ONCE].toSorted()).toEqual(
    [...new Set([...answered, ...ANSWERED_AT_ONCE])].toSorted(),
  );
});

test('a personal folder that cannot be opened leaves the workspace as it is', async () => {
  const { workspace } = await open({
    personalFolder: async () => personalFolderBy(() => Promise.reject(new Error('no rights'))),
  });
  expect(await workspace.personalFolder.open()).toBeNull();
  // One line and no more: the failure is reported, and the start went through without another.
  expect(log).toEqual(['the personal folder could not be opened']);
});

test('file settings that the cloud refuses stay as they were', async () => {
  // Has the form in which `fetch` reports a lost network, a TypeError with a cause. The patch must
  // turn it into `cloud_unreachable`.
  const refuse = (before: FileSettings, now: FileSettings): Promise<never> =>
    Promise.reject(new TypeError(`${before.deleteBehaviour} to ${now.deleteBehaviour}`, { cause: 'offline' }));
  const { start } = await workspaceServices.cloud();
  const { handlers } = await open({
    cloud: async () => ({
      // The real service starts first, then this one method is replaced on the object that the
      // others find as `cloud`.
      start: async (...args) => Object.assign(await start!(...args), { fileSettingsChanged: refuse }),
    }),
  });
  const { 'settings.patch': patch } = handlers;
  const files = { deleteBehaviour: 'permanent' } as const;
  await expect(patch!({ patch: { files, ui: { sidebarWidth: 300 } } })).rejects.toMatchObject({
    code: 'cloud_unreachable',
  });
  // An empty patch changes nothing and gives back the settings as they stand. Of the refused
  // patch, the sidebar width was kept and the file settings were not.
  const { settings } = await patch!({ patch: {} });
  expect(settings).toMatchObject({ files: { deleteBehaviour: 'trash' }, ui: { sidebarWidth: 300 } });
});

test('the models follow keys, sign-in, settings and what providers answer', async () => {
  const answers: ((models: ModelInfo[]) => void)[] = [];
  const asked: unknown[] = [];
  const { workspace, handlers } = await open({
    models: async () =>
      modelsBy(({ id }, access) => {
        if (id !== 'custom') return Promise.resolve([]);
        asked.push(access);
        // Left open until the test resolves it, so that answers can arrive later than the key they
        // were asked with.
        return new Promise((resolve) => answers.push(resolve));
      }),
  });
  const { registry } = workspace.models;
  const events: unknown[] = [];
  workspace.engine.events.on((event) => event.type === 'models.changed' && events.push(event));
  tell({ providerKeys: { custom: 'key-1' }, providerBaseUrls: { custom: 'http://x' }, cloudSession: signIn });
  expect(registry.enabled.map(({ id }) => id)).toEqual(['corvelane', 'custom']);
  expect(asked.at(-1)).toEqual({ apiKey: 'key-1', baseUrl: 'http://x' });

  tell({ providerKeys: { custom: 'key-2' }, providerBaseUrls: { custom: 'http://x' } });
  // The answer for `key-1` comes when `key-2` has already replaced it. It must neither reach the
  // catalog nor cause an event, so one event is expected for two answers.
  answers[1]!([model('of another key')]);
  answers[2]!([model('mine')]);
  await vi.waitFor(() => expect(events).toEqual([{ type: 'models.changed', providerId: 'custom' }]), 20_000);
  expect(registry.catalogs()).toMatchObject([{ providerId: 'custom', models: [model('mine')] }]);

  const { 'settings.patch': patch } = handlers;
  // An empty list leaves the provider in the catalogs without models; disabling it, as below,
  // removes its entry.
  await patch!({ patch: { ai: { enabledModels: { custom: [] } } } });
  expect(registry.catalogs()).toMatchObject([{ models: [] }]);
  await patch!({ patch: { ai: { disabledProviders: ['custom'] } } });
  expect(registry.catalogs()).toEqual([]);
});
