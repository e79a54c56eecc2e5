import { existsSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { EngineClient } from '@corvelane/protocol';
import { isEventEnvelope } from '@corvelane/protocol/ipc/event-envelope';
import type { EngineEvent } from '@corvelane/protocol/ipc/events';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import type { ExternalAgentCard, ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isRunning, placeProgram, type StandInProgram } from '../../../../e2e/stand-ins/agent-program/index.ts';
import { type PackageRegistry, startPackageRegistry } from '../../../../e2e/stand-ins/package-registry.ts';
import { initMessage, newFolder, type RunningEngine, startEngine } from '../../test/running-engine.ts';

const script = join(import.meta.dirname, '../../test/engine-with-programs.ts');
let root: string;
let programs: string;
let engine: RunningEngine;
let ask: EngineClient;
let events: EngineEvent[];
let registry: PackageRegistry;

// The registry must be up and both variables stubbed before the engine starts, as it is to look
// for packages and programs there and nowhere else. The listener is attached before a test asks
// for anything, so early events are not missed.
beforeEach(async () => {
  registry = await startPackageRegistry();
  await registry.publish('codex', { version: '0.150.0' });
  root = newFolder();
  programs = initMessage(root).externalAgentsDir;
  // The copies that somebody may have on this computer are not part of this.
  vi.stubEnv('PATH', `${root}-path:/usr/bin:/bin`);
  vi.stubEnv('CORVELANE_PACKAGE_REGISTRY', registry.origin);
  engine = startEngine({ root, script });
  const window = await engine.window();
  ask = window.ask;
  events = [];
  window.port.on('message', (message) => {
    if (isEventEnvelope(message)) events.push(message.event);
  });
});
// The engine stops before the registry closes, so nothing it still has under way loses its
// registry first.
afterEach(async () => {
  vi.unstubAllEnvs();
  await engine.stop();
  await registry.close();
});

/**
 * With `detect` left false the engine answers from its state and does not search the computer.
 */
async function card(id: ExternalAgentId, detect = false): Promise<ExternalAgentCard> {
  const { agents } = await ask['external.state']({ detect });
  return agents.find((each) => each.id === id)!;
}
const heard = <T extends EngineEvent['type']>(type: T) =>
  events.filter((event): event is Extract<EngineEvent, { type: T }> => event.type === type);
const codex = { agentId: 'codex' } as const;
const install = async (source: 'download' | 'update' = 'download'): Promise<StandInProgram> => {
  const { installed } = await ask['external.install']({ ...codex, source });
  return placeProgram('codex', dirname(installed.path), { signIn: 'at once' });
};
/**
 * The answer to the request brings just the session id; the end of the sign-in comes later as an
 * event with the same id.
 */
async function signIn(): Promise<void> {
  const { sessionId } = await ask['external.signIn'](codex);
  await vi.waitFor(() => expect(heard('external.signInDone')).toContainEqual(expect.objectContaining({ sessionId })), {
    timeout: 20_000,
  });
}

test('a program is installed, signed in to, tested, read, updated and removed', async () => {
  expect((await ask['external.checkUpdates']({})).agents).toMatchObject([
    { id: 'claude-agent' },
    { id: 'codex', downloadBytes: expect.any(Number), signedIn: false },
    { id: 'grok-build' },
  ]);
  // The reason given for missing limits changes with the program's state: not installed here, not
  // signed in after the installation, and real windows after the sign-in.
  expect(await ask['external.limits'](codex)).toEqual({ limits: { unavailable: 'not_installed' } });
  let program = await install();
  expect(heard('external.progress').at(-1)).toMatchObject({ agentId: 'codex' });
  expect(await card('codex')).toMatchObject({ installed: { programVersion: '0.150.0', source: 'downloaded' } });
  expect(await ask['external.limits'](codex)).toEqual({ limits: { unavailable: 'not_signed_in' } });
  await signIn();
  expect(await card('codex')).toMatchObject({ signedIn: true });

  const window = { usedPercent: 42, windowDurationMins: 300, resetsAt: 1_900_000_000 };
  program.play({ rateLimits: { rateLimits: { primary: window, planType: 'plus' } } });
  // Two requests at the same time share one reading: both get the same limits, and the program is
  // asked once.
  const readings = await Promise.all([ask['external.limits'](codex), ask['external.limits'](codex)]);
  expect(readings[0]).toMatchObject({ limits: { tier: 'plus', windows: [{ kind: 'session', usedPercent: 42 }] } });
  expect(readings[1]).toEqual(readings[0]);
  expect(program.toldOf('account/rateLimits/read')).toHaveLength(1);

  await registry.publish('codex', { version: '0.151.0' });
  expect((await ask['external.checkUpdates']({})).agents[1]).toMatchObject({
    update: { version: '0.151.0', supported: true },
  });
  program = await install('update');
  // 0.151.0 is installed by now and the registry has nothing newer, so a second update is refused.
  await expect(install('update')).rejects.toMatchObject({ code: 'no_supported_build' });
  expect(await card('codex')).toMatchObject({ signedIn: true, installed: { programVersion: '0.151.0' } });

  // Folders of versions have a digit in their name, which keeps `home` out of the count.
  const versions = () => readdirSync(join(programs, 'codex')).filter((name) => /\d/.test(name));
  expect(versions()).toHaveLength(2);
  // The one before may still be started while a conversation goes on.
  program.play({ turns: [{ to: 'Think', does: [{ say: 'Hm' }, { wait: 'cancel' }] }] });
  // The run is not awaited here, because the program waits for a cancel before it ends its turn.
  const run = ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'Think', modelRef: 'codex:default' });
  await vi.waitFor(() => expect(program.toldOf('prompt')).toHaveLength(1), { timeout: 20_000 });
  // The test passes, yet both versions stay on disk as long as the conversation runs. The same
  // test after the cancel leaves one.
  expect(await ask['external.test'](codex)).toMatchObject({ ok: true });
  expect(versions()).toHaveLength(2);
  await expect(ask['external.remove'](codex)).rejects.toThrow('codex is running a conversation; stop it first.');
  // The newest `run.updated` event carries the id that cancelling needs; without such an event the
  // test fails here.
  const [{ run: thinking } = expect.fail('nothing runs')] = heard('run.updated').slice(-1);
  await ask['run.cancel']({ id: thinking.id });
  await run;
  // The run has ended by now, so this successful test may prune 0.150.0.
  expect(await ask['external.test'](codex)).toMatchObject({ ok: true });
  expect(versions()).toHaveLength(1);

  await ask['external.signOut'](codex);
  expect(await card('codex')).toMatchObject({ signedIn: false });
  await ask['external.remove'](codex);
  expect(await card('codex')).toEqual({ id: 'codex', signedIn: false, models: [] });
  // A removal spares `home`, where the vendor's sign-in is kept, so the program's folder itself
  // stays too.
  expect(readdirSync(join(programs, 'codex'))).toEqual(['home']);
});

test('what is cancelled leaves nothing half done', async () => {
  // A slow registry keeps the download going long enough to be refused a second time and then
  // cancelled.
  registry.trouble = 'slow';
  const installing = ask['external.install']({ ...codex, source: 'download' });
  // The installation may reject before the assertion below awaits it; this handler keeps that from
  // counting as an unhandled rejection.
  installing.catch(() => undefined);
  await vi.waitFor(() => expect(heard('external.progress')).not.toEqual([]), { timeout: 20_000 });
  await expect(ask['external.install']({ ...codex, source: 'download' })).rejects.toThrow('already installing');
  await expect(ask['external.remove'](codex)).rejects.toThrow('codex is installing.');
  await ask['external.installCancel'](codex);
  await expect(installing).rejects.toMatchObject({ code: 'install_cancelled' });
  // Cancelling the first download leaves not even the program's own folder behind.
  expect(existsSync(join(programs, 'codex'))).toBe(false);

  registry.trouble = null;
  const program = await install();
  program.play({ signIn: 'obeys' });
  const { sessionId } = await ask['external.signIn'](codex);
  // The refusal carries the id of the running session, so whoever asked can join or cancel that
  // one.
  await expect(ask['external.signIn'](codex)).rejects.toMatchObject({ code: 'sign_in_running', data: { sessionId } });
  await vi.waitFor(() => expect(heard('external.signInOutput')).not.toEqual([]), { timeout: 20_000 });
  await expect(ask['external.remove'](codex)).rejects.toThrow('codex is signing in; cancel that first.');
  await ask['external.signInCancel']({ sessionId });
  await vi.waitFor(() => expect(heard('external.signInDone')).toMatchObject([{ exitCode: 143 }]), { timeout: 20_000 });
  expect(await card('codex')).toMatchObject({ signedIn: false });

  // This program neither finishes its sign-in nor obeys a request to terminate, so the shutdown
  // has to end it by other means. Waiting for `login` makes sure that the process exists before
  // the shutdown is sent.
  program.play({ signIn: 'never ends', ignoresTerm: true });
  await ask['external.signIn'](codex);
  await vi.waitFor(() => expect(program.toldOf('started').at(-1).command).toBe('login'), { timeout: 20_000 });
  engine.child.post({ type: 'shutdown' });
  await engine.child.ended;
  expect(program.toldOf('started').filter(({ pid }) => isRunning(pid))).toEqual([]);
});

test('a copy on this computer is taken over, followed, and forgotten when it is gone', async () => {
  // The folder comes first on the stubbed PATH, which is how the engine finds this copy.
  const own = await placeProgram('codex', `${root}-path`);
  expect(await card('codex', true)).toMatchObject({ detected: { version: '0.150.0', path: own.executable } });
  await ask['external.install']({ ...codex, source: 'installed' });
  // The copy changes its version behind the engine's back; asking for the card with `detect` makes
  // the engine notice and record it.
  own.play({ version: 'codex-cli 0.152.0' });
  expect(await card('codex', true)).toMatchObject({ installed: { source: 'installed', version: '0.152.0' } });
  const asked = registry.log.length;
  await ask['external.checkUpdates']({ force: true });
  // Even a forced check asks the registry nothing about codex while the person's own copy is in
  // use.
  expect(registry.log.slice(asked).filter((line) => line.includes('codex'))).toEqual([]);
  rmSync(own.executable);
  // No search is needed to notice the loss: reading the state checks that the recorded path still
  // exists.
  expect((await card('codex')).installed).toBeUndefined();
  expect(heard('external.changed').at(-1)).toMatchObject(codex);
});

test('what the registry does not offer, or does not answer, is said', async () => {
  const grok = { agentId: 'grok-build', source: 'download' } as const;
  await registry.publish('grok-build', { version: '0.9.0' });
  // The registry answers here but has no build that fits, which must read differently from the
  // silence tested next.
  await expect(ask['external.install'](grok)).rejects.toMatchObject({ code: 'no_supported_build' });
  registry.down = true;
  await expect(ask['external.install'](grok)).rejects.toMatchObject({ code: 'registry_unreachable' });
  await ask['external.checkUpdates']({});
  const asked = registry.log.length;
  await ask['external.checkUpdates']({});
  // The second check follows at once and without `force`, so it adds no line to the registry's
  // log.
  expect(registry.log).toHaveLength(asked);
});
