// Asks a vendor's program who is signed in, and signs out.
import { errorCode, record, RpcError, z } from '@corvelane/protocol';
import { AGENT_MISSING, AGENT_UNRESPONSIVE } from '@corvelane/protocol/ipc/refusal-codes';
import type { ExternalAgentEntry } from '@corvelane/protocol/model/agents/external-agents';
import { parseJsonAs } from '@corvelane/storage';
import { ensurePrivateHome } from '../installed/places.ts';
import { childEnv } from '../process/child-env.ts';
import { runProcess, type Ran } from '../process/process.ts';
import type { InstalledProgram } from '../session/plain-session.ts';
import { SIGN_IN_COMMANDS } from './commands.ts';

/**
 * Limits each status or sign-out command to ten seconds. A caller's signal can end it sooner.
 */
const COMMAND_TIMEOUT_MS = 10_000;

type SignInStatus = Pick<ExternalAgentEntry, 'signedIn' | 'account' | 'plan'>;

/**
 * Account and plan are optional, so an answer that lacks them still parses and still counts as
 * signed in.
 */
const ClaudeAuthStatusJson = record({
  loggedIn: z.boolean(),
  email: z.string().optional(),
  subscriptionType: z.string().optional(),
});

/** Null for a program that cannot be asked. */
export async function signInStatus(program: InstalledProgram, signal?: AbortSignal): Promise<SignInStatus | null> {
  const { status } = SIGN_IN_COMMANDS[program.agentId];
  // Null means unknown, which differs from `signedIn: false`. `grok-build` has no status command
  // and ends here without a process being started.
  if (!status) return null;
  const { exitCode, stdout } = await command(program, status, signal);
  // A non-zero exit code means signed out, and what was printed is not read.
  if (exitCode !== 0) return { signedIn: false };
  // For `codex` the exit code 0 is the whole answer, so neither account nor plan is known.
  return program.agentId === 'claude-agent' ? parseClaudeAuthStatus(stdout) : { signedIn: true };
}

function parseClaudeAuthStatus(answer: string): SignInStatus {
  const parsed = parseJsonAs(answer, ClaudeAuthStatusJson);
  // Output that does not fit the schema counts as signed out rather than as an error.
  if (!parsed.ok || !parsed.value.loggedIn) return { signedIn: false };
  const { email, subscriptionType } = parsed.value;
  // A missing field is left out altogether, so no key with the value undefined gets into the
  // status.
  return {
    signedIn: true,
    ...(email !== undefined && { account: email }),
    ...(subscriptionType !== undefined && { plan: subscriptionType }),
  };
}

export async function signOut(program: InstalledProgram, signal?: AbortSignal): Promise<void> {
  await command(program, SIGN_IN_COMMANDS[program.agentId].signOut, signal);
}

async function command(
  { agentId, executable, host: { paths } }: InstalledProgram,
  args: readonly string[],
  signal?: AbortSignal,
): Promise<Ran> {
  // The home is ensured before the process starts with an environment made for the same agent and
  // paths.
  ensurePrivateHome(agentId, paths);
  const start = { file: executable, args, env: childEnv(agentId, { paths }), cwd: paths.externalAgentsDir };
  const ran = await runProcess(start, { timeoutMs: COMMAND_TIMEOUT_MS, signal }).catch((error: unknown) => {
    // Only a missing file gets a refusal code of its own here; other errors pass through as they
    // came.
    throw errorCode(error) === 'ENOENT' ? new RpcError(`${executable} was not found`, AGENT_MISSING) : error;
  });
  // No exit code means that the command was ended before it finished, by the time limit or by the
  // caller's signal.
  if (ran.exitCode === null) throw new RpcError(`${executable} did not respond in time`, AGENT_UNRESPONSIVE);
  return ran;
}
