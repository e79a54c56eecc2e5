import type { PluginScope } from '@corvelane/protocol';
import type { PluginWatchRecord, PluginWatchSpec } from '@corvelane/protocol/model/plugins/plugin-watches';
import type { PluginWatchEvent } from '@corvelane/plugin-host/engine';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PluginWatches } from './plugin-watches.ts';

let watches: PluginWatches;
let scopes: Record<string, PluginScope | undefined>;
let files: Set<string>;
let told: string[];
let kept: Record<string, PluginWatchRecord[]>;
let deliver: (pluginId: string) => Promise<void>;

beforeEach(() => {
  vi.useFakeTimers();
  scopes = { a: { kind: 'workspace' }, b: { kind: 'workspace' }, c: { kind: 'current-page' } };
  files = new Set();
  told = [];
  kept = {};
  deliver = async () => undefined;
  watches = new PluginWatches({
    readScope: (id) => scopes[id],
    exists: async (path) => files.has(path),
    keep: (id, records) => void (kept[id] = records),
    tellStatus: (id, sentence) => void told.push(`${id}: ${sentence}`),
    async deliver(id, watchId, _, event) {
      told.push(`${id}/${watchId}: ${said(event)}`);
      await deliver(id);
    },
  });
});
afterEach(() => {
  watches.end();
  vi.useRealTimers();
});

const said = (event: PluginWatchEvent): string =>
  event.kind === 'overflow' ? event.kind : `${event.kind} ${event.path}`;
const all = (pattern: string): PluginWatchSpec => ({ pattern, events: ['create', 'change', 'delete'] });

/** What the plugins are told of this. */
async function after(...happened: ([tree: string[]] | string)[]): Promise<string[]> {
  told = [];
  for (const what of happened) {
    /* oxlint-disable no-await-in-loop -- one after the other, as they happen */
    await watches.hear(
      typeof what === 'string'
        ? { type: 'page.changed', path: what, origin: 'local' }
        : { type: 'tree.changed', paths: what[0] },
    );
    await vi.advanceTimersByTimeAsync(0);
    /* oxlint-enable no-await-in-loop */
  }
  return told;
}

test('a watch reaches as far as its pattern and the plugin’s grant', async () => {
  await watches.register('a', 'notes', all('Notes/'));
  await watches.register('b', 'all', all('**'));
  files = new Set(['Notes/a.md', 'notes/b.md']);
  expect(await after([['Notes/a.md', 'Notes2/a.md', 'team:Notes/a.md']], 'notes/b.md')).toEqual([
    'a/notes: create Notes/a.md',
    'b/all: create Notes/a.md',
    'b/all: delete Notes2/a.md',
    'a/notes: change notes/b.md',
    'b/all: change notes/b.md',
  ]);
  scopes['b'] = undefined;
  expect(await after('Notes/a.md')).toEqual(['a/notes: change Notes/a.md']);

  const refused = 'permission denied: plugin "c" may not watch "Notes" — outside its read grant';
  await expect(watches.register('c', 'x', all('Notes'))).rejects.toThrow(refused);
  await expect(watches.register('none', 'x', all('Notes'))).rejects.toThrow('plugin "none" has no read capability');
});

test('a plugin does not hear of its own writes, and of the next of somebody else', async () => {
  await watches.register('a', 'one', all('**'));
  await watches.register('a', 'two', all('**'));
  await watches.register('b', 'other', all('**'));
  files.add('a.md');
  watches.notePendingSelfWrite('a', 'a.md', ['change', 'create']);
  expect(await after('a.md', [['a.md']])).toEqual(['b/other: change a.md', 'b/other: create a.md']);
  const everybody = ['a/one: change a.md', 'a/two: change a.md', 'b/other: change a.md'];
  expect((await after('a.md')).toSorted()).toEqual(everybody);

  watches.notePendingSelfWrite('a', 'a.md', ['change']);
  watches.clearPendingSelfWrite('a', 'a.md');
  expect((await after('a.md')).toSorted()).toEqual(everybody);
  watches.notePendingSelfWrite('a', 'a.md', ['change']);
  await vi.advanceTimersByTimeAsync(5_000);
  expect((await after('a.md')).toSorted()).toEqual(everybody);
});

test('a plugin is told so much a minute, and then that it missed something', async () => {
  await watches.register('a', 'one', all('**'));
  await watches.register('a', 'two', { pattern: 'Late.md', events: ['change'] });
  const happened = Array.from({ length: 25 }, (_, at) => `${at}.md`);
  expect(await after(...happened, 'Late.md')).toEqual([
    ...happened.slice(0, 20).map((path) => `a/one: change ${path}`),
    'a: Backing off — too many watch deliveries in a short time',
  ]);
  told = [];
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told).toEqual(['a/one: overflow', 'a/two: overflow']);
  expect(await after('a.md')).toEqual(['a/one: change a.md']);
});

test('one that takes its time holds up nobody else', async () => {
  await watches.register('a', 'slow', all('**'));
  await watches.register('b', 'quick', all('**'));
  const { promise, resolve } = Promise.withResolvers<void>();
  deliver = async (id) => (id === 'a' ? promise : undefined);
  const seen = await after('1.md', '2.md');
  expect(seen).toEqual(['a/slow: change 1.md', 'b/quick: change 1.md', 'b/quick: change 2.md']);
  resolve();
  await vi.advanceTimersByTimeAsync(0);
  expect(seen.at(-1)).toBe('a/slow: change 2.md');
});

test('watches are kept as the plugin last asked for them, and forgotten with its grant', async () => {
  const stored = (pluginId: string, watchId: string) => ({ pluginId, watchId, spec: all('**') });
  await watches.register('b', 'new', all('**'));
  watches.restore([stored('a', 'old'), stored('a', 'older'), stored('b', 'old')]);
  expect((await after('a.md')).toSorted()).toEqual([
    'a/old: change a.md',
    'a/older: change a.md',
    'b/new: change a.md',
  ]);
  await watches.register('a', 'old', all('Notes'));
  await watches.reconcileAfterBoot('a', ['old']);
  expect(kept['a']).toEqual([{ pluginId: 'a', watchId: 'old', spec: all('Notes') }]);
  watches.forget('a');
  expect(kept['a']).toEqual([]);
  expect(await after('Notes/a.md')).toEqual(['b/new: change Notes/a.md']);
});
