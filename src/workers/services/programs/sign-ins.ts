/*
 * Lets windows sign in to an agent program, type into the running sign-in, cancel it, and sign
 * out. A sign-in is answered with a session id as soon as it has started; its output and its end
 * follow as events. The shared `signIns` map holds one entry per program from the request until
 * the end is recorded, and every change of account drops the stored plan limits.
 */
import type { InstalledProgram } from '@corvelane/agents/programs/session/plain-session';
import { signInStatus, signOut } from '@corvelane/agents/programs/sign-in/sign-in-status';
import { startSignIn } from '@corvelane/agents/programs/sign-in/start-sign-in';
import { type EngineHandlers, RpcError } from '@corvelane/protocol';
import { SIGN_IN_RUNNING } from '@corvelane/protocol/ipc/refusal-codes';
import type { Workspace } from '../../workspace/workspace.ts';
import { installed, programChanged } from './changes.ts';

export const signInHandlers = (workspace: Workspace) => {
  const { signIns } = workspace.programs.underWay;
  // The map is keyed by program but windows know only the session, hence the search. For a session
  // that is over it gives undefined, and input or cancelling then does nothing.
  const opened = (wanted: string) => [...signIns.values()].find(({ sessionId }) => sessionId === wanted)?.signIn;
  return {
    async 'external.signIn'({ agentId, method }) {
      // Nothing is awaited between this look and the `set` below, so two requests at once cannot
      // both start. The refusal carries the session id of the sign-in that is already running.
      const running = signIns.get(agentId);
      if (running) {
        const { sessionId } = running;
        throw new RpcError(`${agentId} is already signing in.`, SIGN_IN_RUNNING, { sessionId });
      }
      const sessionId = crypto.randomUUID();
      const tell = (chunk: string): void =>
        workspace.engine.events.emit({ type: 'external.signInOutput', sessionId, agentId, chunk });
      const found = installed(workspace, agentId);
      const signIn = found.then((program) => startSignIn(program, method, tell));
      signIns.set(agentId, { sessionId, signIn });
      try {
        const { done } = await signIn;
        // Not awaited: the window needs the session id while the person is still signing in.
        void finish(workspace, await found, sessionId, done);
        return { sessionId };
      } catch (error) {
        signIns.delete(agentId);
        throw error;
      }
    },
    async 'external.signInInput'({ sessionId, text }) {
      (await opened(sessionId))?.write(text);
      return {};
    },
    async 'external.signInCancel'({ sessionId }) {
      await (await opened(sessionId))?.cancel();
      return {};
    },
    async 'external.signOut'({ agentId }) {
      const { host, underWay } = workspace.programs;
      await signOut(await installed(workspace, agentId), underWay.ending);
      // Limits that stayed here would be served by `limitsOf` for up to five minutes after the
      // sign-out.
      await host.state.patch(agentId, { signedIn: false, account: undefined, plan: undefined, limits: undefined });
      await programChanged(workspace, agentId);
      return {};
    },
  } satisfies Partial<EngineHandlers>;
};

/** The window hears of the end in any case; what it asks then is already recorded. */
async function finish(
  workspace: Workspace,
  program: InstalledProgram,
  sessionId: string,
  done: Promise<number>,
): Promise<void> {
  const { agentId } = program;
  const { engine, programs } = workspace;
  const { signIns, ending } = programs.underWay;
  const exitCode = await done;
  let recorded = false;
  try {
    await recordSignIn(workspace, program, exitCode === 0);
    recorded = true;
  } catch (error) {
    console.warn(`[external_sign_in_record_failed] ${agentId}`, error);
  }
  // Removed before the event goes out, so a window that hears of the end can start another sign-in
  // at once.
  signIns.delete(agentId);
  if (ending.aborted) return;
  engine.events.emit({ type: 'external.signInDone', sessionId, agentId, exitCode });
  if (recorded) await programChanged(workspace, agentId);
}

/** The program's own word counts when it says that somebody is signed in, and else what we know. */
export async function recordSignIn(
  { programs: { host, underWay } }: Workspace,
  program: InstalledProgram,
  succeeded: boolean,
): Promise<void> {
  const { agentId } = program;
  const stored = await host.state.entry(agentId);
  // A failed question counts as no answer. With exit code 0 and no answer, `signedIn` becomes true
  // and the stored account and plan stay; with exit code 1, an earlier `signedIn: true` is kept.
  const told = await signInStatus(program, underWay.ending).catch(() => null);
  if (underWay.ending.aborted) return;
  const { signedIn, account, plan } = told?.signedIn ? told : { ...stored, signedIn: succeeded || stored.signedIn };
  // It may be another account now.
  await host.state.patch(agentId, { signedIn, account, plan, limits: undefined });
}
