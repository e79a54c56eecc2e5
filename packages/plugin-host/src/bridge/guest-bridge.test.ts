import { describe, expect, it, vi } from 'vitest';
import { RpcError, type EngineEvent } from '@corvelane/protocol';
import { INVALID_CANVAS, OWN_ENDPOINT_MODEL_FAILED } from '@corvelane/protocol/ipc/refusal-codes';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import type { Json } from '../marshal.ts';
import type { RunningPlugin } from '../running-plugin.ts';
import { usd } from './ai.ts';
import { PluginBridgeState } from './bridge-state.ts';
import { guestBridge } from './guest-bridge.ts';
import { invokePluginCommand } from './invoke.ts';
import { withJsonSchema } from './json-schema.ts';
import { readNonSensitiveSettings, writeNonSensitiveSettings } from './own-data.ts';
import { testNeighbours } from '../test/neighbours.ts';

/**
 * The settings cover three cases: one with a default, one with a fixed choice and no default, and
 * a sensitive one that must stay out of the settings file.
 */
const manifest = (permissions: PluginManifest['permissions']): PluginManifest => ({
  id: 'p',
  name: 'P',
  version: '1.0.0',
  description: 'p',
  author: { name: 'p' },
  minAppVersion: '1.0.0',
  corvelaneApi: 1,
  permissions,
  contributes: {
    status: [{ id: 'item' }],
    settings: [
      { name: 'on', title: 'On', type: 'checkbox', default: true },
      { name: 'size', title: 'Size', type: 'dropdown', data: ['s', 'm'] },
      { name: 'key', title: 'Key', type: 'password', sensitive: true },
    ],
  },
});
const EVERYTHING: PluginManifest['permissions'] = {
  read: 'workspace',
  edit: 'workspace',
  delete: 'workspace',
  storage: true,
  ai: true,
  network: { domains: ['example.org'] },
};

/**
 * Each call makes its own state and neighbours, so sessions, rates and budgets do not leak from
 * one test to the next.
 */
function newBridge(permissions = EVERYTHING, pages: Record<string, string> = { 'a.md': 'text', 'b.md': 'more text' }) {
  const around = testNeighbours(manifest(permissions), pages);
  const state = new PluginBridgeState();
  const { hostFunctions, verifyBoot } = guestBridge('p', around.neighbours, state);
  // Passes the arguments just as given, so wrong types reach the host's own tests. The signal is
  // not aborted here, so no call is cut short by a stop.
  const ask = (name: string, ...args: Json[]) => hostFunctions[name]!(args, new AbortController().signal);
  return { ...around, state, ask, verifyBoot };
}

describe('a plugin', () => {
  // Sizes lie just over their limits. A string of 1048575 characters takes two more for its JSON
  // quotes, which makes 1048577 bytes against 1048576. Nine strings of 932100 make 8388900 against
  // 8388608, before any quotes and commas.
  it.each<[name: string, message: string, code: string, args: Json[]]>([
    ['workspaceOpen', 'path must be a string', 'marshal-type', [1]],
    ['workspaceOpen', 'page not found: none.md', 'not-found', ['none.md']],
    [
      'workspaceOpen',
      'permission denied: plugin "p" may not read ".corvelane/x.md"',
      'permission-denied',
      ['.corvelane/x.md'],
    ],
    ['workspaceList', 'permission denied: plugin "p" may not list "../x"', 'permission-denied', ['../x']],
    ['workspaceCreate', 'page already exists: a.md', 'already-exists', ['a.md', 'x']],
    ['workspaceDelete', 'page not found: none.md', 'not-found', ['none.md']],
    ['permissionsScope', 'capability must be read, edit, or delete', 'marshal-type', ['ai']],
    ['watchRegister', 'watch spec must be an object', 'marshal-type', ['w', null]],
    ['watchRegister', 'watch spec.pattern must be a non-empty string', 'marshal-type', ['w', { pattern: '' }]],
    [
      'watchRegister',
      'watch spec.events must be a non-empty array',
      'marshal-type',
      ['w', { pattern: '**', events: [] }],
    ],
    [
      'watchRegister',
      'watch spec.events entries must be create, change, or delete',
      'marshal-type',
      ['w', { pattern: '**', events: ['change', 'rename'] }],
    ],
    ['uiToast', 'expected a string or null', 'marshal-type', ['a', 1]],
    ['uiSetStatus', 'plugin "p" declares no status item "other"', 'not-found', ['other', 'x']],
    ['uiOpenView', 'plugin "p" declares no view "v"', 'not-found', ['v']],
    ['editorSetContext', 'an editor context key must be 1 to 64 characters', 'storage-cap', ['k'.repeat(65), 1]],
    [
      'editorSetContext',
      'editor context "k" is over the 1048576-byte limit',
      'marshal-size',
      ['k', 'x'.repeat(1_048_575)],
    ],
    ['assetsText', 'plugin "p" has no asset "none.txt"', 'not-found', ['none.txt']],
    ['assetsText', '"big.txt" is 1048577 bytes, over the 1048576-byte boundary ceiling', 'marshal-size', ['big.txt']],
    [
      'storageLocalSet',
      'local storage is limited to 8388608 bytes',
      'storage-cap',
      [Array(9).fill('x'.repeat(932_100))],
    ],
    [
      'fetch',
      'fetch init.headers values must be strings',
      'marshal-type',
      ['https://example.org', { headers: { a: 1 } }],
    ],
    ['fetch', 'fetch init must be an object', 'marshal-type', ['https://example.org', []]],
    ['aiPrompt', 'prompt must be a string', 'marshal-type', [1]],
  ])('is refused %s: %s', async (name, message, code, args) => {
    // Both message and code are compared, as a plugin can depend on either.
    await expect(newBridge().ask(name, ...args)).rejects.toMatchObject({ message, code });
  });

  // Two rows also fix the order of the checks. Deleting a page that does not exist, and prompting
  // with a number, must fail for want of permission, so that a plugin without it learns nothing
  // about pages or arguments.
  it.each<[string, Json[], string]>([
    ['workspaceOpen', ['a.md'], 'may not read "a.md"'],
    ['workspaceList', [''], 'has no read capability'],
    ['workspaceSave', ['a.md', 'x'], 'may not edit "a.md"'],
    ['workspaceDelete', ['none.md'], 'may not delete "none.md"'],
    ['storageLocalGet', [], 'has no storage capability'],
    ['aiPrompt', [1], 'may not use cvl.ai'],
  ])('needs a permission for %s', async (name, args, message) => {
    const refusal = { message: `permission denied: plugin "p" ${message}`, code: 'permission-denied' };
    await expect(newBridge({}).ask(name, ...args)).rejects.toMatchObject(refusal);
  });

  it('with the current page alone sees nothing else, and that page only while it is called for it', async () => {
    const { ask, state } = newBridge({ read: 'current-page' });
    // Listing and searching give empty results here rather than a refusal, while opening a page by
    // name outside a call is refused.
    expect([await ask('workspaceList', ''), await ask('workspaceSearch', 'text')]).toEqual([[], []]);
    await expect(ask('workspaceOpen', 'a.md')).rejects.toThrow('permission denied');
    // `during` sets the session's current page for the length of the work, and `assertAllowed`
    // hands that page to the broker. This is why a.md opens inside and b.md still does not.
    await state.session('p').during('i', 'a.md', async () => {
      expect(await ask('workspaceOpen', 'a.md')).toEqual({ path: 'a.md', text: 'text' });
      await expect(ask('workspaceOpen', 'b.md')).rejects.toThrow('permission denied');
    });
  });

  it('learns why a write was refused only where the words are meant for it', async () => {
    const { ask, neighbours, ownWrites } = newBridge();
    // This refusal code marks a message that was written for the reader, so the plugin gets the
    // words, under the general code `plugin-error`.
    neighbours.workspace.write = async () => Promise.reject(new RpcError('That is no canvas.', INVALID_CANVAS));
    await expect(ask('workspaceSave', 'a.md', 'x')).rejects.toMatchObject({
      message: 'That is no canvas.',
      code: 'plugin-error',
    });
    // The write is noted as the plugin's own change before it is tried, and the second entry
    // follows once it was refused.
    expect(ownWrites).toEqual(['a.md: change', 'a.md: none']);
  });

  it('leaves the engine to its other work between its requests, and most of the time', async () => {
    const { ask, neighbours } = newBridge();
    const seen: string[] = [];
    neighbours.workspace.search = async () => {
      seen.push('search');
      // Spins instead of awaiting, because the turns are charged by the time that the event loop
      // was active. An idle wait would cost the plugin next to nothing.
      for (const end = performance.now() + 200; performance.now() < end;);
      return [];
    };
    // Asked all at once, so the spacing seen below comes from the bridge's queue and not from the
    // caller.
    const asked = Promise.all(['a', 'b', 'c', 'd'].map((query) => ask('workspaceSearch', query)));
    const other = setInterval(() => seen.push('other'), 10);
    await asked;
    clearInterval(other);
    // Four searches cut the record into five pieces. Dropping the first and the last leaves the
    // three gaps between searches.
    const between = seen.join(' ').split('search').slice(1, -1);
    expect(between.every((work) => work.includes('other'))).toBe(true);
    // Three searches of 200 ms use up more than the 500 ms allowed at once. The gap before the
    // fourth is therefore a real pause, while the first is just one turn of the event loop.
    expect(between.at(-1)!.length).toBeGreaterThan(10 * between[0]!.length);
  });

  it('keeps only the watches that it asked for again', async () => {
    const { ask, watches, verifyBoot } = newBridge();
    // Put there directly, as a watch that remains from an earlier start of the plugin.
    watches.set('old', {});
    await ask('watchRegister', 'new', { pattern: '**', events: ['change'] });
    // Must come after the registrations, since it drops the watches that this start has not asked
    // for.
    await verifyBoot();
    expect([...watches.keys()]).toEqual(['new']);
  });

  it('keeps a document and reads its settings', async () => {
    const { ask, data, neighbours, state } = newBridge();
    expect(await ask('storageLocalGet')).toBeNull();
    await ask('storageLocalSet', { a: [1] });
    expect(await ask('storageLocalGet')).toEqual({ a: [1] });

    // One value for each case: `xl` is not among the choices, `key` is sensitive and `other` is
    // not declared. The last two are not written. `xl` is written, but reads back as null.
    await writeNonSensitiveSettings(neighbours, state, 'p', { on: false, size: 'xl', key: 'mine', other: 'x' });
    expect(JSON.parse(data.get('p/settings.json')!)).toEqual({ on: false, size: 'xl' });
    expect(await readNonSensitiveSettings(neighbours, 'p')).toEqual({ on: false, size: null });
    const settings = await Promise.all(['on', 'size', 'key', 'other'].map((name) => ask('settingsGet', name)));
    // The sensitive setting has a value although the file holds none, so it is read from another
    // place than the settings file.
    expect(settings).toEqual([false, null, 'secret value', null]);

    // A failed read must stop the save. If it passed for an empty file, saving `size` alone would
    // wipe out `on`.
    neighbours.data.read = async () => Promise.reject(Object.assign(new Error('busy'), { code: 'EMFILE' }));
    await expect(writeNonSensitiveSettings(neighbours, state, 'p', { size: 'xs' })).rejects.toThrow('busy');
    expect(JSON.parse(data.get('p/settings.json')!)).toEqual({ on: false, size: 'xl' });
  });

  it('publishes so much to its editor half and no more', async () => {
    const { ask } = newBridge();
    // Each value takes 60002 bytes as JSON, so sixteen make 960032 and stay below the total of
    // 1048576. The next key is thus refused for the number of keys, not for size.
    for (let key = 0; key < 16; key++) await ask('editorSetContext', `k${key}`, 'x'.repeat(60_000));
    await expect(ask('editorSetContext', 'k16', 1)).rejects.toThrow('a plugin may hold 16 editor context keys');
    // Replacing k0 takes its old size off first: 960032 - 60002 + 200002 is 1100032, which is
    // still over.
    await expect(ask('editorSetContext', 'k0', 'x'.repeat(200_000))).rejects.toThrow(
      'limited to 1048576 bytes in total',
    );
    // A key that exists may be replaced when all sixteen are in use, as neither their number nor
    // the total grows.
    await ask('editorSetContext', 'k0', 'y'.repeat(60_000));
  });

  it('cannot bury the windows in notices', async () => {
    const { ask, events, state } = newBridge();
    // The toast carries the id of the running call, which comes from the session; the plugin does
    // not pass it.
    await state.session('p').during('i7', null, () => ask('uiToast', 'Hello', 'warning'));
    expect(events).toEqual<EngineEvent[]>([
      { type: 'plugin.toast', pluginId: 'p', message: 'Hello', invocationId: 'i7' },
    ]);
    const toasts = await Promise.allSettled(Array.from({ length: 1000 }, () => ask('uiToast', 'Hello')));
    expect(toasts.at(-1)).toMatchObject({ reason: { message: 'this plugin asks for attention too often' } });
    // Counts the first toast too. The rest of the thousand are refused without an event.
    expect(events.length).toBeLessThan(30);
  });
});

describe('a plugin that asks a model', () => {
  // This pattern takes exponential time in a matcher that backtracks, when many a's are followed
  // by something else. The first answer below, forty a's and a b, is such a text.
  const schema = { type: 'object', properties: { a: { type: 'string', pattern: '^(a+)+$' } }, required: ['a'] };

  it('gets one more try at an answer that fits its schema', async () => {
    const { ask, neighbours, ledger } = newBridge();
    const prompts: string[] = [];
    // Two answers for each request. The first request is saved by its second answer, which is
    // fenced; the second request fails twice, first as no JSON and then for the missing `a`.
    const answers = [`{"a":"${'a'.repeat(40)}b"}`, '```json\n{"a":"aa"}\n```', 'no', '{"b":1}'];
    neighbours.ai.prompt = async (_, prompt) => {
      prompts.push(prompt);
      return { text: answers.shift()!, costUsd: 0.5, modelRef: 'a:b' };
    };
    expect(await ask('aiPrompt', 'Go.', schema)).toEqual({ a: 'aa' });
    expect(prompts[0]).toBe(
      `Go.\n\nRespond with ONLY a single JSON value satisfying this JSON Schema — no prose, no markdown code fence:\n\n${JSON.stringify(schema)}`,
    );
    expect(prompts[1]).toContain('Your previous answer was invalid (value/a must match pattern "^(a+)+$").');
    await expect(ask('aiPrompt', 'Go.', schema)).rejects.toMatchObject({
      code: 'ai-invalid-output',
      message: "the model's answer did not match the given schema after a retry: value must have required property 'a'",
    });
    // All four calls are recorded, those of the failed request as well, because the model was paid
    // for them.
    expect(ledger).toHaveLength(4);
  });

  it.each<[string, Json, string]>([
    ['names an unknown type', { type: 'many' }, 'data/type must be equal to one of the allowed values'],
    ['has a pattern of another syntax', { pattern: '(?=a)' }, 'error parsing regexp'],
  ])('is told when its schema %s', async (_, schema, reason) => {
    await expect(newBridge().ask('aiPrompt', 'Go.', schema)).rejects.toMatchObject({
      code: 'marshal-type',
      message: expect.stringMatching(`^schema is not a valid JSON Schema: .*${reason}`),
    });
  });

  it('cannot hold the engine with a schema that never ends', async () => {
    // Doubles the work at each level. Forty levels lead to 2 to the power of 40 checks of the last
    // definition, about a million million, from a schema of modest size.
    const twice = (schema: Json): Json => ({ allOf: [schema, schema] });
    const definitions: Record<string, Json> = { n40: { type: 'string' } };
    for (let n = 0; n < 40; n++) definitions[`n${n}`] = twice({ $ref: `#/definitions/n${n + 1}` });
    const judge = (schema: Json, ...values: Json[]): Promise<(string | null)[]> =>
      withJsonSchema(
        schema,
        async ({ problemWith }) => {
          // One after another with the same judge, to show that it still serves after a value that
          // it gave up on.
          const problems = [];
          for (const value of values) problems.push(await problemWith(value));
          return problems;
        },
        2000,
      );
    // What holds up one value says nothing of the next.
    const problems = await judge({ $ref: '#/definitions/n0', definitions }, 'a', 5);
    // The string fits the last definition, so no early misfit can end the work on it.
    expect(problems).toEqual(['it is too complex to check', 'value must be string']);
    // A schema that refers to itself recurses without end. The overflow must come back as a
    // problem with the value, not as a crash.
    expect(await judge({ $ref: '#' }, 'a')).toEqual(['Maximum call stack size exceeded']);
  });

  it('stays within its budget, its rate and its time', async () => {
    // Fakes just these, so that promises and the other timers run as usual while the test moves
    // the clock.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
    try {
      const { ask, neighbours, statuses } = newBridge();
      const { ai } = neighbours;
      // With the ledger failing, the cost of the first call stays in `unrecordedUsd`, and the next
      // check receives it as `pending`.
      ai.record = async () => Promise.reject(new Error('disk full'));
      ai.check = async (_, pending) => (pending >= 0.01 ? { capUsd: 5, spentUsd: 5.0042 } : null);
      expect(await ask('aiPrompt', 'Go.')).toBe('heard: Go.');
      expect(statuses).toEqual([expect.stringContaining('Spent $0.01 on a model call that could not be written')]);
      // Now 0.01 is pending, so the call is refused before it reaches the model. The 5.0042 spent
      // is shown in whole cents.
      await expect(ask('aiPrompt', 'Go.')).rejects.toMatchObject({
        code: 'budget-exceeded',
        message:
          "this plugin's monthly AI budget of $5.00 is spent ($5.00 used) — raise plugins.monthlyBudgetUsd in the workspace settings",
      });

      ai.check = async () => null;
      ai.prompt = async () => Promise.reject(new RpcError('https://secret', OWN_ENDPOINT_MODEL_FAILED));
      // The pattern is anchored at both ends, so the test fails if the address in the endpoint's
      // error is added to the message.
      await expect(ask('aiPrompt', 'Go.')).rejects.toThrow(/^the model call failed$/);
      // Neither settles nor heeds its signal, so only the host's own deadline can end the call.
      ai.prompt = () => new Promise(() => {});
      // The expectation is attached before the clock moves; otherwise the rejection would occur
      // with nobody handling it.
      const late = expect(ask('aiPrompt', 'Go.')).rejects.toThrow(
        'the model call did not answer within its 120000 ms deadline',
      );
      await vi.advanceTimersByTimeAsync(120_000);
      await late;

      ai.prompt = async () => ({ text: 'x', costUsd: 0, modelRef: 'a:b' });
      // The two minutes that just passed have emptied the one-minute window, so the full thirty
      // calls are free again.
      for (let call = 0; call < 30; call++) await ask('aiPrompt', 'Go.');
      await expect(ask('aiPrompt', 'Go.')).rejects.toThrow('limited to 30 model calls per minute');
      // A call counts while it is less than 60000 ms old, so at exactly that age all thirty drop
      // out.
      vi.advanceTimersByTime(60_000);
      expect(await ask('aiPrompt', 'Go.')).toBe('x');
    } finally {
      // In the finally, as later tests wait on real time and would hang on a faked clock after a
      // failure here.
      vi.useRealTimers();
    }
  });

  it('reads amounts as money', () => {
    // Covers whole dollars, parts of a cent with trailing zeros cut, an amount too small to show,
    // and a plain number of cents.
    expect([5, 0.0042, 0.005, 0.00001, 0.29].map(usd)).toEqual(['5.00', '0.0042', '0.005', '0.00', '0.29']);
  });
});

it('runs one call of a plugin at a time, and those of a stopped one apart from its successor', async () => {
  const { neighbours } = testNeighbours(manifest({}));
  const state = new PluginBridgeState();
  const started: string[] = [];
  const ends = new Map<string, () => void>();
  const plugin = {
    pluginId: 'p',
    // Notes its start and then stays open until the test ends it by id, which puts the order of
    // events in the test's hands.
    callExport: async (_: string, [id]: readonly unknown[]) => {
      started.push(String(id));
      await new Promise<void>((resolve) => ends.set(String(id), resolve));
      return { ok: true, value: id };
    },
  } as unknown as RunningPlugin;
  const call = (id: string) => invokePluginCommand(state, plugin, id, { currentPage: `${id}.md` });

  // Both belong to the first session, whose mutex holds the second back until the first is done.
  const old = [call('one'), call('two')];
  await vi.waitFor(() => expect(started).toEqual(['one']), 20_000);
  // Drops the session while one call runs and another waits, as when a plugin is stopped in the
  // middle of its work.
  state.forget('p');
  const session = state.session('p');
  const next = call('three');
  // The third call starts although the first still runs, because the new session has a mutex of
  // its own.
  await vi.waitFor(() => expect(started).toEqual(['one', 'three']), 20_000);
  ends.get('one')!();
  // The waiting call still gets its turn, in the old session.
  await vi.waitFor(() => expect(started).toEqual(['one', 'three', 'two']), 20_000);
  ends.get('two')!();
  expect(await Promise.all(old)).toEqual(['one', 'two']);
  // The end of the second call cleared the current page of the old session. The new one must keep
  // its own, as its call is still running.
  expect(session.currentPage).toBe('three.md');
  ends.get('three')!();
  expect(await next).toBe('three');
  // Once no call runs, no page counts as the current one.
  expect(session.currentPage).toBeNull();
  expect(guestBridge('p', neighbours, state).preludeSource).toContain('__invokeCommand');
});
