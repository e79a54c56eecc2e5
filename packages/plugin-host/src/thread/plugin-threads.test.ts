/*
 * Boots real plugins in worker threads and checks what their host sees, from plain results to a
 * thread that has to be ended. Hosts come from newHost, which gathers log lines and disable
 * reasons and disposes of the host after the test. Plugins of one host share a thread, so the test
 * that wants them apart makes a host for each, and the one that needs a bystander boots both on
 * the same.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { describe, expect, it, onTestFinished } from 'vitest';
import { WORKER_LIMITS } from '../limits.ts';
import { threadedPluginHost } from './plugin-threads.ts';

/**
 * Has to stay above LONGEST_HOLD_MS: code running here for its whole 3000 ms would go past the
 * bound of 2500 and fail the test.
 */
const limits = { ...WORKER_LIMITS, callBudgetMs: 3000 };
/** Generous, since other tests run beside this one. A plugin that reached this thread would hold it for its budget. */
const LONGEST_HOLD_MS = 2500;

function newHost() {
  const lines: string[] = [];
  const disabled: string[] = [];
  const host = threadedPluginHost({
    log: ({ text }) => void lines.push(text),
    onDisable: (id, reason) => void disabled.push(`${id}: ${reason}`),
  });
  onTestFinished(() => host.disposeAll());
  return { host, lines, disabled };
}

describe('plugins in their own thread', () => {
  it('are called, ask their host and fail as they would here', async () => {
    const { host, lines } = newHost();
    const plugin = await host.boot(
      'p',
      `console.log('here');
       export const sum = (a, b) => a + b;
       export const through = (found, name, args) => [typeof found, name, args];
       export const ask = async (path) => { try { return await host.open(path); } catch (error) { return [error.code, error.message]; } };
       export const fail = () => { throw new Error('no'); };
       export const odd = () => Number.NaN;
       export const deep = () => eval('('.repeat(1e5));`,
      limits,
      {
        open: async ([path]) => {
          if (path === 'huge') return 'x'.repeat(2_000_000);
          if (path === 'none') throw Object.assign(new Error('page not found: none'), { code: 'not-found' });
          return { path, text: 'a\0b' };
        },
      },
    );
    // The quotes are part of the line, because console.log writes its values as JSON.
    expect(lines).toEqual(['"here"']);
    expect(await plugin.callExport('sum', [1, 2])).toBe(3);
    // The wrapper gets the target function itself as its first argument, or undefined when the
    // module has no such export, as with 'other' below.
    expect(await plugin.callExportThrough('through', 'sum', ['sum', null])).toEqual(['function', 'sum', null]);
    expect(await plugin.callExportThrough('through', 'other', ['other', 1])).toEqual(['undefined', 'other', 1]);
    expect(await plugin.callExport('ask', ['a.md'])).toEqual({ path: 'a.md', text: 'a\0b' });
    expect(await plugin.callExport('ask', ['none'])).toEqual(['not-found', 'page not found: none']);
    // 2,000,000 characters are over the cap of 1,048,576, so the answer is refused before it is
    // posted, and the guest catches that refusal.
    expect(await plugin.callExport('ask', ['huge'])).toEqual(['marshal-size', 'string exceeds the 1048576-byte cap']);
    await expect(plugin.callExport('fail', [])).rejects.toMatchObject({ name: 'VmGuestError', message: 'no' });
    await expect(plugin.callExport('odd', [])).rejects.toMatchObject({ name: 'MarshalError', code: 'marshal-type' });
    // A Date is refused on this side, before any message is posted; the guest's own check would
    // speak of 'a guest value'.
    await expect(plugin.callExport('sum', [new Date()])).rejects.toThrow('cannot marshal a value of type object');
    // Has to come after the other calls, because it leaves the engine past use, as the next line
    // shows.
    await expect(plugin.callExport('deep', [])).rejects.toMatchObject({ name: 'VmStackError' });
    await expect(plugin.callExport('sum', [1, 2])).rejects.toMatchObject({ code: 'plugin-engine-unusable' });
  });

  it('never hold this thread, whatever they do', async () => {
    const hostile = {
      'loop for ever': 'for (;;);',
      'survive interrupts': 'for (;;) { (async () => { for (;;); })().catch(() => {}); }',
      'eat memory': `const all = []; for (;;) all.push(new Uint8Array(1e6));`,
      'search a huge text': `('a'.repeat(5e6) + 'c').indexOf('a'.repeat(2e6) + 'b');`,
      'match a hard pattern': `/(a+)+$/.test('a'.repeat(40) + 'b');`,
      'answer gigabytes': `return Array(1e4).fill('x'.repeat(1e6));`,
      'write without end': `for (;;) console.log('x'.repeat(1e5));`,
      'ask without end': `for (;;) host.take('x'.repeat(100));`,
      'send gigabytes': `for (;;) host.take('x'.repeat(1e6));`,
    };
    const plugins = await Promise.all(
      Object.entries(hostile).map(async ([what, code]) => {
        const source = `export const run = () => { ${code} };`;
        // A host for each gives each a thread of its own. In a shared one, ending the thread for
        // one plugin would suspend the others before they failed by themselves.
        return [what, await newHost().host.boot('p', source, limits, { take: async () => null })] as const;
      }),
    );
    const delay = monitorEventLoopDelay({ resolution: 5 });
    delay.enable();
    const start = performance.now();
    const failures = await Promise.all(
      plugins.map(async ([what, plugin]) => [what, await plugin.callExport('run', []).catch((error) => error.name)]),
    );
    expect(performance.now() - start).toBeLessThan(60_000);
    delay.disable();
    for (const failure of failures)
      expect(failure).toEqual([expect.any(String), expect.stringMatching(/^(?:Vm|Marshal)/)]);
    // The histogram counts in nanoseconds, so dividing by 1e6 gives milliseconds.
    expect(delay.max / 1e6).toBeLessThan(LONGEST_HOLD_MS);
  });

  it('end with the one that cannot be stopped otherwise, and start again without it', async () => {
    const { host, disabled } = newHost();
    const stuck = `export const run = () => ('a'.repeat(5e6) + 'c').indexOf('a'.repeat(2e6) + 'b');`;
    const bad = await host.boot('bad', stuck, limits, {});
    const boot = () =>
      host.boot('good', 'export const wait = () => host.wait(); export const one = () => 1;', limits, {
        wait: () => new Promise(() => {}),
      });
    const good = await boot();
    // Awaited only later, but attached now, so that the rejection already has a handler when the
    // thread ends.
    const waiting = expect(good.callExport('wait', [])).rejects.toMatchObject({ code: 'plugin-suspended' });
    // Two strikes do not disable yet; the one that comes with the ended thread does.
    host.strikesFor('bad').strike('first');
    host.strikesFor('bad').strike('second');
    await expect(bad.callExport('run', [])).rejects.toMatchObject({ name: 'VmDeadlineError' });
    await waiting;
    expect(disabled).toEqual(['bad: plugin VM execution exceeded its deadline']);
    expect([host.get('bad'), host.get('good')]).toEqual([undefined, undefined]);
    expect(await (await boot()).callExport('one', [])).toBe(1);
  });

  it('stop at once when they are suspended in the middle of their code', async () => {
    const { host } = newHost();
    const plugin = await host.boot('p', `export const run = () => { host.began(); for (;;); };`, WORKER_LIMITS, {
      began: async () => {
        // The guest goes straight on into its loop, where a message would not be read; the shared
        // halt flag still reaches it.
        plugin.suspend();
        return null;
      },
    });
    await expect(plugin.callExport('run', [])).rejects.toMatchObject({ code: 'plugin-suspended' });
    host.strikesFor('p').strike('first');
    host.strikesFor('p').strike('second');
    // One more strike would disable 'p'. The round trip with another plugin gives one from the
    // cut-off loop time to arrive before the check.
    const other = await host.boot('other', 'export const one = () => 1;', limits, {});
    expect(await other.callExport('one', [])).toBe(1);
    expect(host.disabled('p')).toBe(false);
  });
});
