import type { EngineEvent } from '@corvelane/protocol';
import type { ModelInfo } from '@corvelane/protocol';
import { Ending } from '@corvelane/shared/ending';
import type { WorkerSecrets } from '@corvelane/shared/engine-messages';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ownFamilies } from './families.ts';
import { openWorkspace } from './open-workspace.ts';
import { ownServices } from './own-services.ts';
import { Secrets } from './secrets.ts';
import type { Services } from './services.ts';
import { initMessage, newFolder, noSecrets } from './test/running-engine.ts';
import type { HandlerFamily, Workspace } from './workspace.ts';

const signIn = { api: 'https://cloud.test', userId: 'u1', cookie: 'cookie-1', appVersion: '1' };
const model = (id: string): ModelInfo => ({ id, label: id });

let ending: Ending;
let secrets: Secrets;
let log: string[];
beforeEach(() => {
  ending = new Ending();
  secrets = new Secrets();
  log = [];
  // Keeps the message alone: the error that comes as a second argument is dropped, so a report can
  // be compared as a plain string.
  vi.spyOn(console, 'error').mockImplementation((what: string) => void log.push(what));
});
afterEach(async () => {
  await ending.run();
  vi.restoreAllMocks();
});

/**
 * Starts from no secrets each time, so whatever a call leaves out is taken away. A second call
 * without a session is a sign-out.
 */
const tell = (next: Partial<WorkerSecrets>): void => secrets.replace({ ...noSecrets, ...next });

function open(own: Partial<Services> = {}, families: readonly HandlerFamily[] = ownFamilies): Promise<Workspace> {
  const services = { ...ownServices, ...own };
  const plugins = services.createPlugins({ secrets, tellShell: () => {} });
  return openWorkspace(initMessage(newFolder()), { services, families, secrets, plugins, ending });
}

/**
 * Nothing is logged until the returned function is called, which lets it stand in directly for a
 * `dispose` or `stop`.
 */
const noting = (what: string) => () => {
  log.push(what);
  return Promise.resolve();
};

test('services hear of each sign-in, and end in the reverse of their order', async () => {
  const personalEvents = new Emitter<EngineEvent>();
  const opening = open({
    createPlugins: (from) => ({ ...ownServices.createPlugins(from), dispose: noting('plugins end') }),
    createExternalAgents: () => ({ catalogs: () => Promise.resolve([]), dispose: noting('programs end') }),
    createConnectors: () => ({
      invalidate: (id) => noting(`connect ${id} again`)(),
      closeAll: noting('connectors end'),
    }),
    createCloudSync: (engine, person, deviceName) => {
      log.push(`sync as ${person.signIn?.userId} on ${deviceName()}`);
      return {
        ...ownServices.createCloudSync(engine, person, deviceName),
        session: (next) => void log.push(`sync as ${next?.userId}`),
        stop: noting('sync ends'),
      };
    },
    openPersonalFolder: () =>
      Promise.resolve({
        engine: { events: personalEvents },
        session: (next) => void log.push(`own folder as ${next?.userId}`),
        stop: noting('own folder ends'),
      }),
  });
  // Opening has only reached its first wait here, before anyone listens for changes. Sync is
  // therefore created with u1 already signed in, and no connector is told to connect again for
  // these tokens.
  tell({ cloudSession: signIn, deviceName: 'Desk', connectorTokens: { mail: 'a', notes: 'b' } });
  const { personalFolder } = await opening;
  // The personal folder opens beside the workspace. It must be there before the next change, or it
  // would not hear of the sign-out.
  await personalFolder;
  // Three connectors are in play: `mail` loses its token, `wiki` gains a secret and `notes` stays
  // the same, so only the first two are to connect again.
  tell({ connectorTokens: { notes: 'b' }, connectorSecrets: { 'wiki:KEY': 'c' } });
  await ending.run();
  expect(log).toEqual([
    'sync as u1 on Desk',
    'own folder as u1',
    'connect wiki again',
    'connect mail again',
    'sync as undefined',
    'own folder as undefined',
    'plugins end',
    'programs end',
    'connectors end',
    'sync ends',
    'own folder ends',
  ]);
});

test('a personal folder that cannot be opened leaves the workspace as it is', async () => {
  // The rejection is caught and logged where the folder is opened, so opening the workspace
  // succeeds and the folder resolves to null.
  const { personalFolder } = await open({ openPersonalFolder: () => Promise.reject(new Error('no rights')) });
  expect(await personalFolder).toBeNull();
  expect(log).toEqual(['the personal folder could not be opened']);
});

test('answers are made once for all windows, and made again without what a failed attempt started', async () => {
  let attempts = 0;
  const scheduler: HandlerFamily = (_, started) => {
    log.push('scheduler starts');
    started.add('the scheduler', noting('scheduler ends'));
    return { 'task.list': () => ({ tasks: [], orphans: [] }) };
  };
  // Stands second in the list, so the scheduler has already started when the first attempt throws.
  const shaky: HandlerFamily = () => {
    attempts += 1;
    if (attempts === 1) throw new Error('not yet');
    return {};
  };
  const { handlers } = await open({}, [scheduler, shaky]);
  // Both calls share one attempt. The log shows it: the scheduler starts once for the two of them,
  // and ends when that attempt fails.
  await expect(Promise.all([handlers(), handlers()])).rejects.toThrow('not yet');
  const [first, second] = await Promise.all([handlers(), handlers()]);
  expect(first).toBe(second);
  expect(Object.keys(first)).toEqual(['task.list']);
  await ending.run();
  expect(log).toEqual(['scheduler starts', 'scheduler ends', 'scheduler starts', 'scheduler ends']);
});

test('file settings that the cloud refuses stay as they were', async () => {
  const { handlers } = await open({
    createCloudSync: (...args) => ({
      ...ownServices.createCloudSync(...args),
      // The message carries both values, so the text expected below proves that the old and the
      // new settings were passed in that order.
      fileSettingsChanged: (before, now) =>
        Promise.reject(new Error(`${before.deleteBehaviour} to ${now.deleteBehaviour}`)),
    }),
  });
  const { 'settings.patch': patch } = await handlers();
  const files = { deleteBehaviour: 'permanent' } as const;
  await expect(patch!({ patch: { files, ui: { sidebarWidth: 300 } } })).rejects.toThrow('trash to permanent');
  // An empty patch changes nothing and returns the settings as they stand: the sidebar width was
  // kept though the file settings of the same patch were refused.
  const { settings } = await patch!({ patch: {} });
  expect(settings).toMatchObject({ files: { deleteBehaviour: 'trash' }, ui: { sidebarWidth: 300 } });
});

test('the models follow keys, sign-in, settings and what providers answer', async () => {
  const answers: ((models: ModelInfo[]) => void)[] = [];
  const asked: unknown[] = [];
  const workspace = await open({
    discoverModels: ({ id }, access) => {
      // The other providers answer at once with nothing. Answers for `custom` are held back, so
      // the test decides when each arrives.
      if (id !== 'custom') return Promise.resolve([]);
      asked.push(access);
      return new Promise((resolve) => answers.push(resolve));
    },
  });
  const { registry } = workspace.models;
  const events: unknown[] = [];
  workspace.engine.events.on((event) => events.push(event));
  tell({ providerKeys: { custom: 'key-1' }, providerBaseUrls: { custom: 'http://x' }, cloudSession: signIn });
  expect(registry.enabled.map(({ id }) => id)).toEqual(['corvelane', 'custom']);
  // No headers are among what `custom` is given, although a session exists: the account's
  // credentials go to the gateway alone.
  expect(asked.at(-1)).toEqual({ apiKey: 'key-1', baseUrl: 'http://x' });

  tell({ providerKeys: { custom: 'key-2' }, providerBaseUrls: { custom: 'http://x' } });
  // Index 0 belongs to the question asked on opening, 1 to `key-1` and 2 to `key-2`. The answer
  // for `key-1` comes after the key was replaced, so it must bring neither an event nor a model.
  answers[1]!([model('of another key')]);
  answers[2]!([model('mine')]);
  await vi.waitFor(() => expect(events).toEqual([{ type: 'models.changed', providerId: 'custom' }]), 20_000);
  expect(registry.catalogs()).toMatchObject([{ providerId: 'custom', models: [model('mine')] }]);

  const { 'settings.patch': patch } = await workspace.handlers();
  await patch!({ patch: { ai: { enabledModels: { custom: [] } } } });
  // An empty list of enabled models keeps the provider and hides its models, while disabling the
  // provider below removes its catalogue altogether.
  expect(registry.catalogs()).toMatchObject([{ models: [] }]);
  await patch!({ patch: { ai: { disabledProviders: ['custom'] } } });
  expect(registry.catalogs()).toEqual([]);
});
