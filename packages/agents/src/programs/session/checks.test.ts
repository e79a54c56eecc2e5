import { readdirSync } from 'node:fs';
import { afterEach, expect, test, vi } from 'vitest';
import { isRunning, type ProgramName, type Scenario } from '../../../../../e2e/stand-ins/agent-program/index.ts';
import { scratchRoot } from '../installed/places.ts';
import { openWorkbench, type Workbench } from '../test/workbench.ts';
import { probeModels, runTestTurn } from './checks.ts';
import type { InstalledProgram } from './plain-session.ts';

let bench: Workbench;
let installed: InstalledProgram;
afterEach(() => bench.close());

async function install(agentId: ProgramName, scenario: Scenario = {}): Promise<void> {
  bench = await openWorkbench(agentId, scenario);
  installed = { agentId, executable: bench.program.executable, host: bench.host };
}
const models = [
  { id: 'gpt-6-astra[high]', label: 'Astra (high)' },
  { id: 'gpt-6-luna', label: 'Luna' },
];

test.each<ProgramName>(['claude-agent', 'codex', 'grok-build'])(
  '%s answers a test turn, tells its models, and is given nothing of the workspace',
  async (agentId) => {
    // Set before the programs start, because childEnv reads the environment at each start. It
    // copies listed names only, so this value must not turn up below.
    vi.stubEnv('ANTHROPIC_API_KEY', 'a secret of the engine');
    await install(agentId);
    expect(await runTestTurn(installed)).toEqual({ ok: true, message: 'ok', models });
    expect(await probeModels(installed)).toEqual({ ok: true, message: '', models });
    // Two checks ran but one prompt arrived: the probe opens a session and asks nothing.
    expect(bench.program.toldOf('prompt')).toHaveLength(1);
    for (const { mcpServers, cwd } of bench.program.toldOf('session')) {
      expect(mcpServers).toEqual([]);
      expect(cwd.startsWith(bench.host.paths.externalAgentsDir)).toBe(true);
    }
    for (const { env, pid } of bench.program.toldOf('started')) {
      // Both checks have returned by now, so each program they started must already be gone.
      expect(isRunning(pid)).toBe(false);
      expect(Object.values(env)).not.toContain('a secret of the engine');
    }
    if (agentId !== 'codex') return;
    const { CODEX_CONFIG } = bench.program.toldOf('started')[0].env;
    expect(JSON.parse(CODEX_CONFIG)).toMatchObject({ web_search: 'disabled', features: { shell_tool: false } });
    // A check must clear away the folder it worked in, or these would pile up.
    expect(readdirSync(scratchRoot(agentId, bench.host.paths))).toEqual([]);
  },
);

// Each row gives a scenario and the part of the verdict that matters; toMatchObject passes over
// fields a row leaves out. In the first, ' \n O' and 'K\n' join to ' \n OK\n', which is trimmed to
// 'OK'. Running out of steps keeps the models, since the session did open, while a failure before
// that has none.
test.each<[string, Scenario, object]>([
  ['answers in many pieces', { turns: [{ does: [{ say: ' \n O' }, { say: 'K\n' }] }] }, { ok: true, message: 'OK' }],
  ['answers nothing', { turns: [{ does: [] }] }, { ok: true, message: 'The agent answered nothing.' }],
  [
    'may not do anything by itself',
    { turns: [{ does: [{ ask: { kind: 'execute' } }, { say: 'refused' }] }] },
    { ok: true, message: 'refused' },
  ],
  [
    'runs out of steps',
    { turns: [{ does: [{ say: 'wait' }, { end: 'max_turn_requests' }] }] },
    { ok: false, message: 'wait', errorKind: 'step_limit', models },
  ],
  [
    'is signed out',
    { noSession: { code: -32000, message: 'Authentication required' } },
    { ok: false, message: 'Authentication required', errorKind: 'auth_missing', models: [] },
  ],
  [
    'has used up its plan',
    { turns: [{ does: [{ fail: { code: -32603, message: 'x', data: { codexErrorInfo: 'usageLimitExceeded' } } }] }] },
    { ok: false, errorKind: 'plan_limit' },
  ],
  [
    'ends at its start',
    { initialize: 'exit' },
    { ok: false, message: 'The program ended before it was done.', errorKind: 'transport', models: [] },
  ],
])('the test turn of a program that %s', async (_, scenario, expected) => {
  await install('codex', scenario);
  expect(await runTestTurn(installed)).toMatchObject(expected);
});

test('a missing program is told as missing', async () => {
  await install('grok-build');
  // Only the path is replaced, so the failure comes from the missing file and not from the agent
  // or its host.
  const verdict = await runTestTurn({ ...installed, executable: '/nowhere/grok' });
  expect(verdict).toMatchObject({ ok: false, errorKind: 'agent_missing' });
});
