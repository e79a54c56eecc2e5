/*
 * Checks the sample plugin as a package, then runs it for real: its script is booted in a threaded
 * host behind the guest bridge, with test neighbours in place of the engine. The second test is
 * one story whose steps share the `files` map, the ledger and the running plugin. Later
 * expectations rest on what earlier steps wrote, so the order of the calls matters.
 */
import { readFileSync } from 'node:fs';
import { expect, it, onTestFinished } from 'vitest';
import { PluginConnectorDefinition } from '@corvelane/protocol/model/plugins/plugin-connectors';
import { PluginDecorationsFile } from '@corvelane/protocol/model/plugins/plugin-decorations';
import { PluginSnippetsFile } from '@corvelane/protocol/model/plugins/plugin-editor';
import { manifestError, type PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { themeManifestError } from '@corvelane/protocol/model/plugins/themes';
import { WORKER_LIMITS } from '../limits.ts';
import { threadedPluginHost } from '../thread/plugin-threads.ts';
import { announcingInvocation } from './announce.ts';
import { PluginBridgeState } from './bridge-state.ts';
import { guestBridge } from './guest-bridge.ts';
import { deliverPluginWatch, invokePluginCommand, invokePluginExport } from './invoke.ts';
import { testNeighbours } from '../test/neighbours.ts';

const ID = 'reading-list';
/**
 * Resolved from this module's own address, so the tests do not depend on the directory they are
 * started in.
 */
const read = (path: string): string => readFileSync(new URL(`../../sample/${ID}/${path}`, import.meta.url), 'utf8');
const readJson = (path: string): unknown => JSON.parse(read(path));
const manifest = readJson('manifest.json') as PluginManifest;

it('is a valid package', () => {
  expect(manifestError(manifest)).toBeNull();
  expect(themeManifestError(readJson('theme/manifest.json'))).toBeNull();
  expect(PluginConnectorDefinition.safeParse(readJson('connectors/reading-time.json')).error).toBeUndefined();
  expect(PluginSnippetsFile.safeParse(readJson('snippets.json')).error).toBeUndefined();
  expect(PluginDecorationsFile.safeParse(readJson('decorations.json')).error).toBeUndefined();
});

it('edits pages, watches a folder, fetches, asks a model and serves its view', async () => {
  const { neighbours, files, events, watches, ledger, ownWrites } = testNeighbours(manifest, {
    'Reading/Dune.md': '# Dune\n',
    'Notes/a.md': 'Some thoughts.\n',
  });
  const book = { title: 'Solaris', author_name: ['Stanisław Lem'], first_publish_year: 1961 };
  // Finds the book only for an address that ends in "q=solaris", and none for others. The
  // expectation inside also proves that the plugin's grant covers the address that its script asks
  // for.
  neighbours.fetch = async (url, _, authorize) => {
    expect(authorize(url)).toBe('public');
    return { ok: true, status: 200, bodyText: JSON.stringify({ docs: url.endsWith('q=solaris') ? [book] : [] }) };
  };
  // The first answer is no JSON and the second is JSON inside a code fence. One "sum-up" thus
  // needs two prompts, and passes only if the bridge asks again and can read through the fence.
  neighbours.ai.prompt = async (_, prompt, __, { modelRef }) => {
    const isFirst = !prompt.includes('Your previous answer was invalid');
    return { modelRef, costUsd: 0.002, text: isFirst ? 'Thoughts.' : '```json\n{"summary":"Thoughts."}\n```' };
  };

  const host = threadedPluginHost({ log: (line) => console.log(line), onDisable: () => undefined });
  // Registered before the boot, so the threads are ended even when a later expectation fails.
  onTestFinished(() => host.disposeAll());
  const state = new PluginBridgeState();
  const bridge = guestBridge(ID, neighbours, state);
  // The prelude comes first, because the script may use `cvl` as soon as it is evaluated, and both
  // must be one module for `__invokeCommand` to see the script's `commands`.
  const source = `${bridge.preludeSource}\n${read('main.js')}`;
  const plugin = await host.boot(ID, source, WORKER_LIMITS, bridge.hostFunctions, bridge.verifyBoot);
  // No command has run yet, so the watch was registered during the boot.
  expect([...watches]).toEqual([['reading', { pattern: 'Reading', events: ['create', 'delete'] }]]);

  // The same invocation id goes to the announcement and to the call. Without a text the args stay
  // undefined, which the plugin sees as null.
  const run = (command: string, currentPage: string | null, text?: string) =>
    announcingInvocation(neighbours, { pluginId: ID, invocationId: 'i1', kind: 'command', subject: command }, () =>
      invokePluginCommand(
        state,
        plugin,
        command,
        { currentPage, invocationId: 'i1' },
        text === undefined ? undefined : { text },
      ),
    );
  expect(await run('look-up', null, 'solaris')).toBe('Reading/Solaris.md');
  expect(files.get('Reading/Solaris.md')).toBe('---\nauthor: "Stanisław Lem"\nyear: 1961\n---\n\n# Solaris\n');
  expect(files.get('Reading list.md')).toBe('# Reading list\n\n- [[Dune]]\n- [[Solaris]]\n');
  // Each write is noted as the plugin's own, so that its watch on the folder does not report it
  // back.
  expect(ownWrites).toEqual(['Reading/Solaris.md: change,create', 'Reading list.md: change,create']);
  expect(events).toContainEqual({ type: 'plugin.editorContext', pluginId: ID, key: 'arrows', value: 'true' });
  expect(events).toContainEqual({ type: 'plugin.openPage', pluginId: ID, path: 'Reading/Solaris.md' });

  expect(await run('sum-up', 'Notes/a.md')).toBe('Thoughts.');
  expect(files.get('Notes/a.md')).toBe('Some thoughts.\n\n> Thoughts.\n');
  // Two entries for the two prompts of the one "sum-up", the rejected answer being paid for as
  // well.
  expect(ledger).toEqual(Array(2).fill({ modelRef: 'a:b', costUsd: 0.002, funding: 'allowance', invocationId: 'i1' }));

  // The plugin's own message survives the way through the prelude's answer and `valueOf`.
  await expect(run('sum-up', null)).rejects.toMatchObject({ message: 'Open a page first.', code: 'plugin-error' });
  // Every plain object inherits `toString`, so this passes only because the prelude looks for the
  // table's own names.
  await expect(run('toString', null)).rejects.toMatchObject({
    message: 'plugin has no command "toString"',
    code: 'not-found',
  });
  const label = 'Reading list — Sum up this page';
  expect(events.filter(({ type }) => type === 'plugin.invocation')).toContainEqual(
    expect.objectContaining({ phase: 'settle', outcome: 'error', errorMessage: 'Open a page first.', label }),
  );

  // The page has to be gone before the event is delivered, since the handler makes the list anew
  // from what is there: only Solaris remains.
  files.delete('Reading/Dune.md');
  const event = { kind: 'delete', path: 'Reading/Dune.md' } as const;
  expect(await deliverPluginWatch(state, plugin, 'reading', event)).toEqual({ delivered: true });
  expect(files.get('Reading list.md')).toBe('# Reading list\n\n- [[Solaris]]\n');
  // An id without a handler is an ordinary answer, not an error.
  expect(await deliverPluginWatch(state, plugin, 'other', event)).toEqual({ delivered: false });

  const books = [{ path: 'Reading/Solaris.md', title: 'Solaris' }];
  // `seen` goes from 0 to 1 over three separate calls, so what `markSeen` changes outlasts its own
  // call.
  expect(await invokePluginExport(state, plugin, 'shelf')).toEqual({ books, seen: 0 });
  expect(await invokePluginExport(state, plugin, 'markSeen', 1)).toBeNull();
  expect(await invokePluginExport(state, plugin, 'shelf')).toEqual({ books, seen: 1 });
  // The host refuses this name for its two underscores before it enters the plugin. "none" does
  // get as far as the prelude, whose message, unlike the host's, does not name the plugin.
  await expect(invokePluginExport(state, plugin, '__deliverWatch')).rejects.toMatchObject({ code: 'not-found' });
  await expect(invokePluginExport(state, plugin, 'none')).rejects.toThrow('plugin has no exported function "none"');
});
