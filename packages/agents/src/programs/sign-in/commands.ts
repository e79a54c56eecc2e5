import { RpcError } from '@corvelane/protocol';
import { SIGN_IN_METHOD_UNSUPPORTED } from '@corvelane/protocol/ipc/refusal-codes';
import {
  EXTERNAL_SIGN_IN_METHODS,
  type ExternalAgentId,
  type SignInMethod,
} from '@corvelane/protocol/model/agents/external-agents';

interface Commands {
  readonly signIn: readonly string[];
  /** Absent for a program that does not say whether it is signed in. */
  readonly status?: readonly string[];
  readonly signOut: readonly string[];
}

/** What the vendors' programs are told, each in its own words. */
export const SIGN_IN_COMMANDS: Readonly<Record<ExternalAgentId, Commands>> = {
  'claude-agent': {
    signIn: ['auth', 'login', '--claudeai'],
    status: ['auth', 'status', '--json'],
    signOut: ['auth', 'logout'],
  },
  codex: { signIn: ['login'], status: ['login', 'status'], signOut: ['logout'] },
  'grok-build': { signIn: ['login'], signOut: ['logout'] },
};

export function signInCommand(agentId: ExternalAgentId, method: SignInMethod): string[] {
  if (!EXTERNAL_SIGN_IN_METHODS[agentId].includes(method)) {
    throw new RpcError(`${agentId} has no ${method} sign-in`, SIGN_IN_METHOD_UNSUPPORTED);
  }
  return [...SIGN_IN_COMMANDS[agentId].signIn, ...(method === 'device' ? ['--device-auth'] : [])];
}
