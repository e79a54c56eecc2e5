import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createExternalAgentsHost } from '@corvelane/agents/programs/installed/host';
import type { EngineClient } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isRunning, placeProgram, type StandInProgram } from '../../../../e2e/stand-ins/agent-program/index.ts';
import { initMessage, newFolder, type RunningEngine, startEngine } from '../../test/running-engine.ts';

const script = join(import.meta.dirname, '../../test/engine-with-programs.ts');
let root: string;
let engine: RunningEngine;
let ask: EngineClient;
let program: StandInProgram;

/**
 * Runs again halfway through the test: `root` stays while `engine` and `ask` are replaced, so
 * later calls reach the new process.
 */
async function start(): Promise<void> {
  engine = startEngine({ root, script });
  ({ ask } = await engine.window());
}

beforeEach(async () => {
  root = newFolder();
  program = await placeProgram('codex', `${root}-codex`);
  const { externalAgentsDir, nodeExecPath, appVersion } = initMessage(root);
  const { state } = createExternalAgentsHost({ externalAgentsDir, workspaceRoot: root, nodeExecPath, appVersion });
  // Written before the engine starts, so that it finds codex installed and signed in. With the
  // source `installed`, `checkForUpdate` returns before it asks the registry.
  const installed = { version: '1', path: program.executable, source: 'installed' } as const;
  await state.patch('codex', { installed, signedIn: true });
  await start();
});
afterEach(async () => {
  await engine.stop();
});

test('a chat on a program edits a page, asks, is stopped, and goes on after a restart of the engine', async () => {
  expect(await ask['external.test']({ agentId: 'codex' })).toMatchObject({ ok: true, message: 'ok' });
  const { catalogs } = await ask['model.catalog']({});
  expect(catalogs).toMatchObject([{ providerId: 'codex', models: [{ id: 'default' }, { label: 'Astra (high)' }, {}] }]);
  await expect(ask['external.probe']({ agentId: 'grok-build' })).rejects.toThrow('grok-build is not installed.');

  program.play({
    turns: [
      {
        does: [
          { call: 'write_file', with: { path: 'Plan.md', content: 'Grow.' } },
          { call: 'ask_user', with: { question: 'By when?' } },
        ],
      },
      { does: [{ say: 'By May, then.' }] },
      { does: [{ say: 'Let me think' }, { wait: 'ever' }] },
    ],
  });
  const { run } = await ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'Plan it', modelRef: 'codex:default' });
  const { threadId } = run;
  const { checkpoints } = await ask['checkpoint.list']({ threadIds: [threadId], status: 'pending' });
  await ask['checkpoint.apply']({ id: checkpoints[0]!.id });
  expect(readFileSync(join(root, 'Data/Plan.md'), 'utf8')).toBe('Grow.');
  const { questions } = await ask['action.list']({ threadId });
  await ask['action.answer']({ threadId, id: questions[0]!.id, answer: 'May' });
  expect(program.toldOf('prompt').at(-1)).toMatchObject([{ text: 'Answer to your question: May' }, {}]);

  const cut = ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'And then?', threadId });
  // Stopping the engine can reject this run while nobody awaits it, and an unhandled rejection
  // would fail the test run.
  cut.catch(() => undefined);
  // The scripted turns take three prompts and one was sent before `play`, so the fourth shows that
  // the turn which waits for ever has begun.
  await vi.waitFor(() => expect(program.toldOf('prompt')).toHaveLength(4), 20_000);
  await engine.stop();
  const pids = program.toldOf('started').map(({ pid }) => pid);
  await vi.waitFor(() => expect(pids.filter(isRunning)).toEqual([]), 20_000);
  await start();
  const next = await ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'Go on', threadId });
  expect(next.run.status).toBe('succeeded');
  // The answer, `And then?` and `Go on` each resume the same session, the last of them from the
  // new engine.
  expect(program.toldOf('resume')).toEqual(['session-2', 'session-2', 'session-2']);
});
