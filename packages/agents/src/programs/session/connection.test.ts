import { afterEach, expect, test, vi } from 'vitest';
import { isRunning, type ProgramName, type Scenario } from '../../../../../e2e/stand-ins/agent-program/index.ts';
import { installedAdapter } from '../installed/adapter-entry.ts';
import { adapterFor } from '../installed/pins.ts';
import { openWorkbench, type Workbench } from '../test/workbench.ts';
import { vendorFor } from '../vendors/index.ts';
import { startAgent, type AgentHooks, type StartedAgent } from './connection.ts';
import { promptWithDeadline } from './deadlines.ts';

let bench: Workbench;
let agent: StartedAgent | undefined;
afterEach(async () => {
  // A test may have closed it already; close then hands back the same promise and ends nothing
  // twice.
  await agent?.close();
  // Otherwise a later test that fails before its start would close this one again.
  agent = undefined;
  await bench.close();
});

/**
 * Has no readTextFile, so a program is told that it cannot read files unless a test adds that
 * hook.
 */
const hooks: AgentHooks = {
  onUpdate: () => undefined,
  onPermission: () => ({ outcome: { outcome: 'cancelled' } }),
};

/**
 * The signal travels with the hooks for convenience and is taken out here, as startAgent wants it
 * apart. The default one never aborts.
 */
async function start(
  scenario: Scenario,
  { signal = new AbortController().signal, ...more }: Partial<AgentHooks> & { signal?: AbortSignal } = {},
): Promise<StartedAgent> {
  bench = await openWorkbench('codex', scenario);
  const { paths, nodeExecPath } = bench.host;
  const adapterEntry = bench.host.adapterEntry('codex');
  const spawn = vendorFor('codex').spawn({ executable: bench.program.executable, adapterEntry, paths, nodeExecPath });
  agent = await startAgent(spawn, signal, { ...hooks, ...more });
  return agent;
}

async function ask({ connection }: StartedAgent, deadline: AbortSignal, onAbandoned?: (message: string) => void) {
  const { sessionId } = await connection.request('session/new', { cwd: bench.dir, mcpServers: [] });
  const prompt = { sessionId, prompt: [{ type: 'text' as const, text: 'Go' }] };
  return promptWithDeadline(connection, prompt, deadline, { graceMs: 500, ...(onAbandoned && { onAbandoned }) });
}
/**
 * Some records hold an object with a pid, others are the pid itself.
 */
const pidsOf = (what: string): number[] => bench.program.toldOf(what).map((detail) => detail.pid ?? detail);

test('a program reads files through us where it may, and never writes one', async () => {
  const does = [{ read: '/a.md', line: 2, limit: 1 }, { write: '/a.md' }];
  // The hook leaves the limit unused and answers with path and line, which shows below that both
  // arrived: '/a.md from 2'.
  const reading = await start(
    { turns: [{ does }, { does }] },
    { readTextFile: async ({ path, line }) => `${path} from ${line}` },
  );
  await reading.initialize('1.2.3');
  await ask(reading, AbortSignal.timeout(20_000));
  const { program } = bench;
  expect(program.toldOf('initialize')).toMatchObject([
    {
      clientInfo: { name: 'corvelane', version: '1.2.3' },
      clientCapabilities: { fs: { readTextFile: true, writeTextFile: false } },
    },
  ]);
  expect(program.toldOf('read')).toEqual([{ content: '/a.md from 2' }]);
  // The refusal names the tools to use instead, so the program can go on with its work.
  expect(program.toldOf('write')).toMatchObject([{ error: { code: -32601, message: /write_file, edit_file/ } }]);
});

test('a program that ignores being told to end is gone soon after, with what it started', async () => {
  // SIGTERM does nothing to this program, so endProcess waits its 2,000 ms and then kills the
  // whole group, with the process spawned in the turn.
  const hanging = await start({ ignoresTerm: true, turns: [{ does: [{ spawn: true }, { wait: 'ever' }] }] });
  await hanging.initialize();
  const asked = ask(hanging, AbortSignal.timeout(60_000));
  // Attached before the close, since the prompt fails during it and the rejection would otherwise
  // be unhandled.
  const failed = expect(asked).rejects.toThrow();
  await vi.waitFor(() => expect(pidsOf('spawned')).toHaveLength(1), 20_000);
  expect(pidsOf('spawned').every(isRunning)).toBe(true);
  // Both calls share one ending, so the program is told to end once and not twice.
  await Promise.all([hanging.close(), hanging.close()]);
  expect(bench.program.toldOf('told to end')).toHaveLength(1);
  expect([...pidsOf('started'), ...pidsOf('spawned')].filter(isRunning)).toEqual([]);
  await failed;
});

test('a program that says nothing at its start is ended when the time is up', async () => {
  const time = new AbortController();
  const silent = await start({ initialize: 'silent' }, { signal: time.signal });
  const opening = expect(silent.initialize()).rejects.toThrow("initialize did not answer before the run's time limit");
  // Waits until the request has arrived, so that the abort meets a program that owes an answer.
  await vi.waitFor(() => expect(bench.program.toldOf('initialize')).toHaveLength(1), 20_000);
  time.abort();
  await opening;
  // The abort has already begun the ending; this waits for it to finish before the pids are
  // checked.
  await silent.close();
  expect(pidsOf('started').filter(isRunning)).toEqual([]);
});

test('a turn whose time is up is cancelled once, and given up when the program goes on', async () => {
  const cancelled = { turns: [{ does: [{ wait: 'cancel' as const }] }, { does: [{ wait: 'ever' as const }] }] };
  const working = await start(cancelled);
  await working.initialize();
  expect(await ask(working, AbortSignal.timeout(50))).toMatchObject({ stopReason: 'cancelled' });
  const abandoned = vi.fn();
  // The time is up before this turn begins, and its program waits for ever, so the cancel cannot
  // help.
  await expect(ask(working, AbortSignal.abort(), abandoned)).rejects.toMatchObject({ code: 'cancel_ignored' });
  // One cancel for each of the two turns.
  expect(bench.program.toldOf('cancel')).toHaveLength(2);
  await working.close();
  // Counted after the close, so a second call during the ending would show too.
  expect(abandoned).toHaveBeenCalledOnce();
});

test('of a flood on the error output the end is kept', async () => {
  const said = `${'x'.repeat(9_000)}the end`;
  const noisy = await start({ turns: [{ does: [{ complain: said }] }] });
  await noisy.initialize();
  await ask(noisy, AbortSignal.timeout(20_000));
  // The error output is a stream of its own and may arrive after the turn's answer.
  await vi.waitFor(() => expect(noisy.stderrTail()).toMatch(/the end\n$/), 20_000);
  // The tail keeps 8,192 characters: "the end" with its line break takes 8, so 8,184 of the 9,000
  // x are left before it.
  expect(noisy.stderrTail()).toHaveLength(8_192);
});

test.each<ProgramName>(['claude-agent', 'codex'])(
  'the real adapter of %s answers its first request',
  async (agentId) => {
    bench = await openWorkbench(agentId);
    const { paths, nodeExecPath } = bench.host;
    // The installed adapter takes the place of the bench's own entry, so this first answer comes
    // from the real package.
    const adapterEntry = installedAdapter(adapterFor(agentId)!);
    const spawn = vendorFor(agentId).spawn({ executable: bench.program.executable, adapterEntry, paths, nodeExecPath });
    agent = await startAgent(spawn, AbortSignal.timeout(60_000), hooks);
    const { agentCapabilities } = await agent.initialize('1.0.0');
    expect(agentCapabilities).toMatchObject({
      promptCapabilities: { image: true, embeddedContext: true },
      sessionCapabilities: { resume: {} },
      mcpCapabilities: { http: true },
    });
  },
);
