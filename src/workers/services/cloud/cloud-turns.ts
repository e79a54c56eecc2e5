import type { StagedTurn } from '@corvelane/agents/threads/stage-turn';
import type { TurnResult } from '@corvelane/agents';
import type { Service } from '../../workspace/workspace.ts';
import { RpcError, type AgentRun, type Persona } from '@corvelane/protocol';

/** Runs the turns of conversations that the person moved to the cloud. Each answers when the turn is over. */
export interface CloudTurns {
  send(turn: StagedTurn & { persona: Persona }): Promise<TurnResult>;
  /** Goes on after a run that stopped at a limit. */
  continue(turn: { persona: Persona; threadId: string }, continues: string): Promise<TurnResult>;
  /** Null dismisses the question. Answers the id of the run that goes on. */
  answer(threadId: string, questionId: string, answer: string | null, allowForChat?: boolean): Promise<string>;
  /** False for a run that is not followed here. */
  stop(runId: string): Promise<boolean>;
  /** Takes the cloud's copy of a conversation. */
  pull(threadId: string): Promise<unknown>;
  /** Gets the workspace ready for a turn. */
  warm(threadId: string): void;
  /** Takes up the streams of running runs again. */
  resume(runs: readonly AgentRun[], threadId: string): void;
}

const refuse = (): never => {
  throw new RpcError('you are signed out', 'signed_out');
};

/** For a device without an account. */
const signedOut: CloudTurns = {
  send: async () => refuse(),
  continue: async () => refuse(),
  answer: async () => refuse(),
  stop: async () => false,
  pull: async () => undefined,
  warm: () => undefined,
  resume: () => undefined,
};

export const cloudTurns: Service<CloudTurns> = { start: () => signedOut };
