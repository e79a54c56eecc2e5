import { existsSync } from 'node:fs';
import { afterEach, expect, test, vi } from 'vitest';
import { isRunning, type ProgramName, type Scenario } from '../../../../../e2e/stand-ins/agent-program/index.ts';
import type { InstalledProgram } from '../session/plain-session.ts';
import { openWorkbench, type Workbench } from '../test/workbench.ts';
import { signInStatus, signOut } from './sign-in-status.ts';
import { startSignIn, type SignIn } from './start-sign-in.ts';

let bench: Workbench;
let installed: InstalledProgram;
let output: string;
afterEach(() => bench.close());

/**
 * Resets the shared output as well, so that text from an earlier test cannot satisfy a wait in
 * this one.
 */
async function open(agentId: ProgramName, scenario?: Scenario): Promise<void> {
  bench = await openWorkbench(agentId, scenario);
  const { host, program } = bench;
  installed = { agentId, executable: program.executable, host };
  output = '';
}
const begin = (method: 'browser' | 'device' = 'browser'): Promise<SignIn> =>
  startSignIn(installed, method, (chunk) => (output += chunk));

// The expected status shows what each program can tell: account and plan, the bare fact, or
// nothing.
test.each<[ProgramName, object | null]>([
  ['claude-agent', { signedIn: true, account: 'ada@example.com', plan: 'max' }],
  ['codex', { signedIn: true }],
  ['grok-build', null],
])('%s signs in by what is typed, tells of it, and signs out', async (agentId, status) => {
  await open(agentId);
  // The `&&` keeps null for a program without a status command and expects signed out for the
  // others.
  expect(await signInStatus(installed)).toEqual(status && { signedIn: false });
  const signIn = await begin();
  // Typing waits until the program has printed its prompt text, since the terminal takes a while
  // to start.
  await vi.waitFor(() => expect(output).toContain('https://vendor.example/sign-in'), 20_000);
  signIn.write('1234');
  // The carriage return is the Enter key. It ends the line and is not part of what the program
  // reports as typed.
  signIn.write('\r');
  expect(await signIn.done).toBe(0);
  expect(output).toContain('You are signed in.');
  expect(bench.program.toldOf('typed')).toEqual(['1234']);
  expect(await signInStatus(installed)).toEqual(status);
  await signOut(installed);
  expect(await signInStatus(installed)).toEqual(status && { signedIn: false });
});

test('a cancelled sign-in is none, and leaves nothing that runs', async () => {
  // A program that ignores the polite signal forces the cancellation to go as far as killing it.
  await open('codex', { signIn: 'never ends', ignoresTerm: true });
  const signIn = await begin('device');
  const started = () => bench.program.toldOf('started');
  await vi.waitFor(() => expect(started()).toHaveLength(1), 20_000);
  const [{ pid, command, env }] = started();
  expect([command, env.TERM]).toEqual(['login --device-auth', 'xterm-256color']);
  await signIn.cancel();
  // 137 is 128 + 9, the code for a program ended by SIGKILL.
  expect([await signIn.done, isRunning(pid)]).toEqual([137, false]);
});

test('a program that ends in order when it is cancelled has not signed in either', async () => {
  await open('codex', { signIn: 'obeys' });
  const signIn = await begin();
  await vi.waitFor(() => expect(output).toContain('Waiting'), 20_000);
  await signIn.cancel();
  // 143 is 128 + 15 for SIGTERM. `startSignIn` also reports it when a cancelled program exits with
  // 0, so that 0 keeps meaning a finished sign-in.
  expect(await signIn.done).toBe(143);
});

test('Claude Agent has no sign-in by code', async () => {
  await open('claude-agent');
  await expect(begin('device')).rejects.toMatchObject({
    message: 'claude-agent has no device sign-in',
    code: 'sign_in_method_unsupported',
  });
  // The method is checked before a terminal is opened, so the program was never started.
  expect(bench.program.told()).toEqual([]);
});

test('a program that is gone, or does not answer, is told of', async () => {
  await open('codex');
  const gone = { ...installed, executable: '/nowhere/codex' };
  await expect(signOut(gone)).rejects.toMatchObject({ message: '/nowhere/codex was not found', code: 'agent_missing' });
  // Half a second keeps the test from waiting for the ten-second limit of the command.
  const stopped = AbortSignal.timeout(500);
  bench.program.play({ silent: true });
  await expect(signInStatus(installed, stopped)).rejects.toMatchObject({ code: 'agent_unresponsive' });
  // The executable is still there, so the refusal above came from silence and not from a missing
  // file.
  expect(existsSync(installed.executable)).toBe(true);
});
