/*
 * Runs small plugin scripts on the real QuickJS engine and judges them from outside, by their
 * answers, errors and log lines. The first group sends values across the wall in both directions,
 * the second follows single calls that fail, wait or run away, and the third watches how a host
 * keeps, disables and suspends its instances. Hosts are made inside the tests and disposed of
 * afterwards, so no strike or instance passes from one test to the next. Within the tests of the
 * third group the order of steps matters, since they share one host.
 */
import release from '@jitl/quickjs-wasmfile-release-sync';
import type { QuickJSSyncVariant } from 'quickjs-emscripten-core';
import { describe, expect, it, onTestFinished } from 'vitest';
import { CvlError } from '@corvelane/protocol/model/plugins/plugin-errors';
import { bootHere } from './boot-here.ts';
import type { HostFunctions, SyncHostFunctions } from './host-functions.ts';
import { RENDERER_LIMITS } from './limits.ts';
import { PluginHost } from './plugin-host.ts';
import type { PluginInstance } from './plugin-instance.ts';

const variant = release as unknown as QuickJSSyncVariant;
/**
 * Short enough that runaway scripts end quickly. Tests with large values or much memory raise the
 * budget to 20,000 ms, so that the deadline does not come before what they are after.
 */
const limits = { ...RENDERER_LIMITS, callBudgetMs: 300 };

function newHost() {
  const lines: string[] = [];
  const disabled: string[] = [];
  const host = new PluginHost(
    {
      log: ({ level, text }) => lines.push(`${level}: ${text}`),
      onDisable: (id, reason) => disabled.push(`${id}: ${reason}`),
    },
    bootHere(async () => variant),
  );
  // Vitest accepts this only while a test is running, so `newHost` and `boot` cannot be called
  // directly in a `describe`.
  onTestFinished(() => host.disposeAll());
  return { host, lines, disabled };
}

/**
 * Makes a new host each time, so `p` starts without strikes. Tests that need the host itself use
 * `newHost`.
 */
const boot = (
  source: string,
  functions: HostFunctions = {},
  sync: SyncHostFunctions = {},
  callBudgetMs = limits.callBudgetMs,
): Promise<PluginInstance> => newHost().host.boot('p', source, { ...limits, callBudgetMs }, functions, undefined, sync);

describe('values between a plugin and its host', () => {
  // `nested(64)` is 64 arrays around a 1. The outermost is level 1 and the innermost level 64,
  // which just passes; the number inside is not held to the depth cap. `nested(65)` is one array
  // too many.
  const nested = (levels: number): unknown => (levels === 0 ? 1 : [nested(levels - 1)]);

  it('come through as they are', async () => {
    const source = `
      export const same = (value) => value;
      export const odd = () => ({ date: new Date(0), list: [, undefined, 2], map: new Map([[1, 2]]) });`;
    const plugin = await boot(source, {}, {}, 20_000);
    // The last four lie exactly on a cap: 64 levels, 1,048,576 bytes in one string, eight texts of
    // 524,288 two-byte letters for 8,388,608 bytes together, and 100,000 items.
    const values = [
      null,
      true,
      -1.5e-7,
      '',
      'a\0b \ud800 ä 😀 "\\',
      [1, [2, { three: null }]],
      { b: 1, a: { ' ': 'x' }, 1: 0 },
      nested(64),
      'x'.repeat(1_048_576),
      Array.from({ length: 8 }, () => 'ä'.repeat(524_288)),
      Array.from({ length: 100_000 }, (_, index) => index),
    ];
    for (const value of values) expect(await plugin.callExport('same', [value])).toEqual(value);
    // An undefined element becomes null, as a hole does, whereas an undefined property is refused
    // further down.
    expect(await plugin.callExport('same', [[1, undefined]])).toEqual([1, null]);
    // A date or map made by the plugin arrives as an empty record. The host's own `Date` is
    // refused instead.
    expect(await plugin.callExport('odd', [])).toEqual({ date: {}, list: [null, null, 2], map: {} });
  });

  const cyclic: unknown[] = [];
  // The array contains itself by way of a record, so the cycle shows only two levels further down.
  cyclic.push({ cyclic });
  // Each row has the message, a value for the way in, and guest source that makes a similar value
  // for the way out. Sizes are in bytes: 600,000 times `ä` is 1,200,000 and too long. Nine texts
  // of 1,000,000 pass one by one but not together, and keys have a total of their own. The proxy
  // claims a billion elements, so the guest's check has to stop at the cap and not walk to the
  // end.
  it.each<[string, unknown, string]>([
    ['marshaled value exceeds the 64-level depth cap', nested(65), `[[${'['.repeat(63)}1${']'.repeat(63)}]]`],
    ['string exceeds the 1048576-byte cap', 'x'.repeat(1_048_577), `'x'.repeat(1048577)`],
    ['string exceeds the 1048576-byte cap', 'ä'.repeat(600_000), `'ä'.repeat(600000)`],
    [
      'marshaled value exceeds the 8388608-byte total cap',
      Array.from({ length: 9 }, () => 'x'.repeat(1_000_000)),
      `Array(9).fill('x'.repeat(1000000))`,
    ],
    [
      'marshaled value exceeds the 8388608-byte total cap',
      Array.from({ length: 10 }, () => ({ ['k'.repeat(1_000_000)]: 1 })),
      `Array(10).fill({ ['k'.repeat(1000000)]: 1 })`,
    ],
    [
      'marshaled value exceeds the 100000-item cap',
      Array.from({ length: 100_001 }, () => 0),
      `new Proxy([], { get: (_, key) => (key === 'length' ? 1e9 : 0) })`,
    ],
    ['cyclic value cannot be marshaled', cyclic, '(() => { const a = []; a.push({ a }); return a; })()'],
    ['NaN and Infinity are not JSON-shaped values', { a: Number.NaN }, '({ a: -Infinity })'],
    [
      '"constructor" may not cross the marshaling boundary as a key',
      { constructor: 1 },
      `JSON.parse('{"constructor":1}')`,
    ],
    [
      '"__proto__" may not cross the marshaling boundary as a key',
      JSON.parse('{"__proto__":1}'),
      `JSON.parse('{"__proto__":1}')`,
    ],
  ])('are refused: %s', async (message, value, source) => {
    const plugin = await boot(
      `export const given = () => ${source};
       export const asked = () => { try { host.ask(${source}); } catch (error) { return error.message; } };`,
      { ask: async () => null },
      {},
      20_000,
    );
    await expect(plugin.callExport('given', [value])).rejects.toThrow(message);
    // Without an argument only the result is left to be refused. The line after it covers
    // arguments to a host function; `asked` does not await, so the refusal must be thrown at the
    // call itself and not through the promise.
    await expect(plugin.callExport('given', [])).rejects.toMatchObject({ name: 'MarshalError', message });
    expect(await plugin.callExport('asked', [])).toBe(message);
  });

  // The wording differs by direction, which shows which side refused. The last row needs two
  // different values, because a date made by the guest would cross as an empty record.
  it.each([
    [() => 1, 'cannot marshal a value of type function to the guest', '() => 1', 'function'],
    [{ a: undefined }, 'cannot marshal a value of type undefined to the guest', '({ a: undefined })', 'undefined'],
    [new Date(), 'cannot marshal a value of type object to the guest', 'Symbol()', 'symbol'],
  ])('are refused by their type', async (value, message, source, kind) => {
    const plugin = await boot(`export const given = () => (${source});`);
    await expect(plugin.callExport('given', [value])).rejects.toThrow(message);
    await expect(plugin.callExport('given', [])).rejects.toThrow(`cannot marshal a guest value of type ${kind}`);
  });
});

describe('a call', () => {
  it('fails with what the plugin threw', async () => {
    const plugin = await boot(`
      export const text = () => { throw 'plain'; };
      export const number = async () => { throw 42; };
      export const error = () => { throw new TypeError('wrong'); };
      export const mute = () => { throw { get message() { throw 1; } }; };
      export const never = () => new Promise(() => {});`);
    await expect(plugin.callExport('text', [])).rejects.toMatchObject({ name: 'VmGuestError', message: 'plain' });
    await expect(plugin.callExport('number', [])).rejects.toThrow('42');
    await expect(plugin.callExport('error', [])).rejects.toMatchObject({
      guestStack: expect.stringContaining('p/main.js'),
    });
    // Reading `message` throws once more, so the report of the failure needs a sentence of its
    // own.
    await expect(plugin.callExport('mute', [])).rejects.toThrow('the plugin failed without a readable error');
    // No request to the host is open that could still settle this promise, so the call fails
    // instead of hanging.
    await expect(plugin.callExport('never', [])).rejects.toThrow('awaited something the sync engine cannot resume');
    await expect(plugin.callExport('none', [])).rejects.toThrow('plugin "p" has no export named "none"');
  });

  it('waits for its host at no cost and sees published failures only', async () => {
    const plugin = await boot(
      `const tried = async (call) => { try { return await call; } catch (error) { return [error.code, error.message]; } };
       export const run = async () => [await host.slow(2), await tried(host.refused()), await tried(host.broken()), await tried(host.huge())];`,
      {
        // Takes 450 ms against a budget of 300 ms, so the test passes only if waiting is not
        // counted as computing time.
        slow: ([value]) => new Promise((resolve) => setTimeout(resolve, limits.callBudgetMs * 1.5, value)),
        refused: async () => Promise.reject(new CvlError('no such page', 'not-found')),
        broken: async () => Promise.reject(new Error('/home/secret')),
        huge: async () => 'x'.repeat(2_000_000),
      },
    );
    // The message of the plain `Error` is replaced by `publishedFailure`, so the path in it stays
    // with the host. `huge` does succeed, but its text is too long to cross, and `answerTo` turns
    // that into a refusal which the plugin can catch.
    expect(await plugin.callExport('run', [])).toEqual([
      2,
      ['not-found', 'no such page'],
      ['plugin-error', 'Corvelane could not complete this request.'],
      ['marshal-size', 'string exceeds the 1048576-byte cap'],
    ]);
  });

  it('answers at once or not at all where nobody can wait', async () => {
    const plugin = await boot(
      'export const now = (a) => host.twice(a); export const later = async () => { await 1; }; export const forever = () => { for (;;); };',
      {},
      { twice: ([value]) => Number(value) * 2 },
    );
    expect(plugin.callExportSync('now', [4], 40)).toBe(8);
    expect(() => plugin.callExportSync('later', [], 40)).toThrow('did not answer synchronously');
    expect(() => plugin.callExportSync('forever', [], 40)).toThrow('exceeded its deadline');
    // The same instance goes on answering after one call that could not finish and another that
    // was cut off.
    expect(plugin.callExportSync('now', [5], 40)).toBe(10);
  });

  it('is not confused by a plugin that changed the built-in prototypes', async () => {
    const read = async (): Promise<unknown> => ({ text: 'whole' });
    // The empty setters on `Object.prototype` would swallow a plain assignment to `text`, `0` or
    // `ok`, and the replaced built-ins throw. The answer arrives whole only if the code that
    // carries it relies on none of them as the plugin left them.
    const plugin = await boot(
      `export const ask = async () => {
         for (const key of ['text', '0', 'ok']) Object.defineProperty(Object.prototype, key, { set() {} });
         const broken = () => { throw new Error('poisoned'); };
         Array.prototype.map = Array.prototype[Symbol.iterator] = JSON.parse = JSON.stringify = Object.keys = broken;
         return { seen: (await host.read()).text };
       };`,
      { read },
    );
    expect(await plugin.callExport('ask', [])).toEqual({ seen: 'whole' });

    // This getter runs when the plugin's own code gets the answer, and so on the plugin's time.
    const greedy = await boot(
      `Object.defineProperty(Object.prototype, 'then', { get() { for (;;); } });
       export const ask = async () => { await host.read(); };`,
      { read },
    );
    await expect(greedy.callExport('ask', [])).rejects.toThrow('exceeded its deadline');
    // A loop in the call itself leaves the instance usable; running over while an answer is taken
    // in ends it.
    expect(greedy.suspended).toBe(true);
  });

  // The rows try different ways round the deadline. Plugin code must not be able to catch it, in a
  // `try` or in a promise. The endless jobs are each short, the regular expression backtracks
  // inside the engine, and the getter runs only when the result is read.
  it.each([
    ['a loop', 'for (;;);'],
    ['a caught loop', 'for (;;) try { for (;;); } catch {}'],
    ['loops that promises swallow', 'for (;;) { (async () => { for (;;); })().catch(() => {}); }'],
    ['endless jobs', 'const again = () => Promise.resolve().then(again, again); return again();'],
    ['a regular expression', `/(a+)+$/.test('a'.repeat(40) + 'b');`],
    ['a getter', 'return { get a() { for (;;); } };'],
  ])('ends in time with %s', async (_, code) => {
    const plugin = await boot(`export const run = () => { ${code} };`);
    // Processor time of this thread, so a busy machine does not fail the test. It is given in
    // microseconds; the 3000 ms allowed are ten times the call budget.
    const start = process.threadCpuUsage();
    await expect(plugin.callExport('run', [])).rejects.toMatchObject({ name: 'VmDeadlineError' });
    expect(process.threadCpuUsage(start).user / 1000).toBeLessThan(3000);
  });

  it.each([
    ['texts', `let text = 'x'; const all = []; for (;;) all.push((text += 'x').repeat(1e5));`],
    ['small objects', 'const all = []; for (;;) all.push({ a: 1 });'],
    ['bytes', 'const all = []; for (;;) all.push(new Uint8Array(1e6));'],
  ])('gets no more memory than its limit, be it for %s', async (_, code) => {
    // The long budget lets the script reach the memory limit of 32 MiB before any deadline.
    const plugin = await boot(`export const run = () => { ${code} };`, {}, {}, 20_000);
    await expect(plugin.callExport('run', [])).rejects.toMatchObject({ name: 'VmMemoryError' });
  });
});

describe('a plugin host', () => {
  it('refuses a script that waits for its host, takes too long, or gets too little memory', async () => {
    const { host } = newHost();
    const ask = { ask: async () => 1 };
    // A script's first run cannot wait for the host. The script that boots below awaits too, but
    // its promise is settled already and needs nothing from outside.
    await expect(host.boot('p', 'await host.ask()', limits, ask)).rejects.toThrow('did not settle synchronously');
    await expect(host.boot('p', 'for (;;);', limits, {})).rejects.toThrow('exceeded its deadline');
    await expect(host.boot('p', '', { ...limits, memoryBytes: 16_777_215 }, {})).rejects.toThrow(
      'memoryBytes 16777215 is below the 16777216 B heap the engine starts with',
    );
    await expect(host.boot('p', '', limits, ask, undefined, { ask: () => 1 })).rejects.toThrow(
      'host function "ask" is declared both async and sync',
    );
    // None of the four failed boots left an instance behind, and the id can still be used.
    expect(host.get('p')).toBeUndefined();
    const plugin = await host.boot(
      'p',
      'export const a = await Promise.resolve(3); export const b = () => a;',
      limits,
      {},
    );
    expect(await plugin.callExport('b', [])).toBe(3);
  });

  it('disables a plugin after three strikes, over all its instances, until they are cleared', async () => {
    const { host, disabled } = newHost();
    const source = `export const loop = () => { for (;;); }; export const fail = () => { throw 1; }; export const ok = () => 1;`;
    const start = () => host.boot('p', source, { ...limits, callBudgetMs: 30 }, {});
    const first = await start();
    // Errors that the plugin throws are no strikes, or the third of these five would have disabled
    // it.
    for (let time = 0; time < 5; time++) await expect(first.callExport('fail', [])).rejects.toThrow('1');
    // Two overruns, one short of being disabled.
    for (let time = 0; time < 2; time++) await expect(first.callExport('loop', [])).rejects.toThrow('deadline');
    host.clearStrikes('p');
    // Clearing also suspends the instance, which would otherwise go on counting on the discarded
    // strikes.
    await expect(first.callExport('ok', [])).rejects.toMatchObject({ code: 'plugin-suspended' });

    // Each loop runs in a new instance, yet the strikes add up because the host keeps one counter
    // per id. Had the two earlier ones still counted, the first loop here would have disabled the
    // plugin and the next start would fail.
    for (let time = 0; time < 3; time++)
      await expect((await start()).callExport('loop', [])).rejects.toThrow('deadline');
    expect(disabled).toEqual(['p: plugin VM execution exceeded its deadline']);
    expect(host.get('p')).toBeUndefined();
    await expect(start()).rejects.toThrow('plugin "p" is disabled for this session');
    host.clearStrikes('p');
    expect(await (await start()).callExport('ok', [])).toBe(1);
  });

  it('shows an instance only once it is verified, and suspends it when it idles', async () => {
    const { host, lines } = newHost();
    const answered = Promise.withResolvers<number>();
    const source = `console.log('a', 1, () => 1); console.error({ a: [] }); export const wait = () => host.wait();`;
    const functions = { wait: () => answered.promise };
    const refuse = async (): Promise<void> => Promise.reject(new Error('not this one'));
    await expect(host.boot('p', source, limits, functions, refuse)).rejects.toThrow('not this one');
    expect(host.get('p')).toBeUndefined();
    // These lines come from the boot that was refused, since the script runs before `verify` is
    // asked. They are compared here because the next boot logs them again.
    expect(lines).toEqual(['log: "a" 1 [unmarshalable]', 'error: {"a":[]}']);

    const plugin = await host.boot('p', source, limits, functions, async () => expect(host.get('p')).toBeUndefined());
    const waiting = plugin.callExport('wait', []);
    host.suspendIdle(1);
    // A call that waits for its host keeps the instance from being idle.
    expect(host.get('p')).toBe(plugin);
    answered.resolve(5);
    expect(await waiting).toBe(5);

    const successor = await host.boot('p', source, limits, functions);
    plugin.suspend();
    // The successor took the place of `plugin` under the same id. `onTeardown` compares instances
    // before it deletes, so stopping the old one must not remove the new one.
    expect(host.get('p')).toBe(successor);
    // With a limit of 0 an instance counts as idle as soon as no call keeps it busy.
    host.suspendIdle(0);
    expect(host.get('p')).toBeUndefined();
  });

  it('fails the calls of a plugin that is suspended while it waits', async () => {
    const { host } = newHost();
    const answered = Promise.withResolvers<number>();
    const plugin = await host.boot('p', 'export const wait = () => host.wait();', limits, {
      wait: () => answered.promise,
    });
    const waiting = plugin.callExport('wait', []);
    // The host has not answered yet, so the suspension itself has to fail the waiting call.
    plugin.suspend();
    await expect(waiting).rejects.toMatchObject({
      message: 'plugin instance "p" is suspended',
      code: 'plugin-suspended',
    });
    // Comes after the end of the instance. `HostBridge` drops answers once it is closed, so this
    // one must not cause an error.
    answered.resolve(1);
  });
});
