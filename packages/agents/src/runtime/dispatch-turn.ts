/*
 * Decides whether a turn may start and which of two runners gets it. It reads the stored
 * conversation first, checks the person's decisions against the calls still waiting there, and
 * then hands the same checked params and conversation either to the built-in turn or, when the
 * model reference names an external agent, to that agent's host.
 */
import { externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import type { AgentRuntime } from './agent-runtime.ts';
import { NO_LONGER_WAITING } from './calls/claims.ts';
import { WAITING_FOR_ANSWER, waitingCalls, type WaitingCall } from './calls/waiting-calls.ts';
import { resolveTurnModelRef } from './turn/turn-model.ts';
import type { AgentTurnParams, ApprovalDecision, TurnResult } from './turn/turn-params.ts';
import { runAgentTurn } from './turn/turn.ts';

class ExternalHostMissingError extends Error {
  override readonly name = 'ExternalHostMissingError';
  readonly code = 'external_host_missing';
  constructor(modelRef: string) {
    super(`"${modelRef}" needs the external agents host, which this run was not given.`);
  }
}

/** Refuses a turn that must not start, and gives the others to whoever runs the model. */
export async function dispatchTurn(runtime: AgentRuntime, params: AgentTurnParams): Promise<TurnResult> {
  const { threadId, store, externalAgents } = params;
  const meta = threadId === undefined ? null : await store.readMeta(threadId);
  const model = resolveTurnModelRef(params, meta);
  const transcript = threadId === undefined ? [] : await store.readMessages(threadId);
  const waiting = waitingCalls(transcript);
  // Throws when the turn must not start, so it has to stay ahead of both runners.
  const answering = withOpenDecisions(params, waiting);

  const conversation = { meta, model, waiting };
  const agentId = externalAgentOf(model.modelRef);
  if (!agentId) return runAgentTurn(runtime, answering, conversation);
  if (!externalAgents) throw new ExternalHostMissingError(model.modelRef);
  // Loaded here, so that turns without an external agent do not load this module.
  const { runExternalTurn } = await import('../programs/turn/external-turn.ts');
  return runExternalTurn(runtime, answering, conversation, { agentId, host: externalAgents });
}

/** The same question may have been answered from two windows, and what it asks for must not happen twice. */
function withOpenDecisions(params: AgentTurnParams, waiting: readonly WaitingCall[]): AgentTurnParams {
  const { approvalDecisions = [] } = params;
  if (approvalDecisions.length === 0) {
    if (waiting.length > 0) throw new Error(WAITING_FOR_ANSWER);
    return params;
  }
  const open: ApprovalDecision[] = approvalDecisions.flatMap((decision) => {
    // A decision whose call no longer waits is dropped without an error as long as another one is
    // open. With decisions for a and b and only b waiting, b alone goes on, now with its
    // toolCallId.
    const call = waiting.find(({ id }) => id === decision.id);
    return call ? [{ ...decision, toolCallId: call.toolCallId }] : [];
  });
  // Decisions were given, but not one of them still has a waiting call.
  if (open.length === 0) throw new Error(NO_LONGER_WAITING);
  return { ...params, approvalDecisions: open };
}
