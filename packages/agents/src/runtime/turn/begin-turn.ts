/*
 * Turns a prepared run into a stored, running turn. The run is recorded first, then the answers to
 * open questions are claimed, then the start is announced and the person's message stored; only
 * after that is the Turn put together. Its projected input, set against the context budget, tells
 * the caller whether old tool calls have to be left out.
 */
import { GATEWAY_HEADERS } from '@corvelane/protocol/model/cloud/cloud-runs';
import { contextBudgetFor, decidePrune, projectedInputTokens, transcriptCharsOf } from '../../context/budget.ts';
import { resolveFileParts } from '../attachments/resolve.ts';
import { chatApprovals } from '../calls/chat-approvals.ts';
import { claimAnswers } from '../calls/claims.ts';
import type { WaitingCall } from '../calls/waiting-calls.ts';
import { runCapsFor, runTimeoutMs } from '../run/run-caps.ts';
import { RunMeter } from '../run/run-meter.ts';
import { threadLineage } from '../run/run-record.ts';
import { turnFraming } from './framing.ts';
import type { OpenRun } from './open-run.ts';
import { storeMessage } from './store-message.ts';
import type { AgentTurnParams } from './turn-params.ts';
import type { TurnParts } from './turn-parts.ts';
import { coordinates, type Turn } from './turn-state.ts';

interface Prepared extends OpenRun {
  readonly parts: TurnParts;
  readonly params: AgentTurnParams;
  /** The questions that were open before the turn. */
  readonly waiting: readonly WaitingCall[];
}

/** Stores that the run has started and what the person said, before any model is asked. */
export async function beginTurn({ waiting, ...prepared }: Prepared): Promise<{ turn: Turn; pruning: boolean }> {
  const { parts, params, identity, setup, run } = prepared;
  const { store, registry, persona } = params;
  const { threadId, meta, modelRef, info } = identity;
  const caps = runCapsFor(persona);
  // The deadline is set before the store is touched, so claiming answers and storing uploads use
  // up the run's time too.
  const deadline = Date.now() + runTimeoutMs(caps);
  const approvedForChat = await chatApprovals(store, meta, setup, waiting);

  await store.startRun(run, threadLineage(params), params);
  try {
    // The run is already stored as started here, so a failed claim has to close it as cancelled or
    // it would stay open. The started event comes later, so listeners hear nothing of such a run.
    await claimAnswers(store, identity, setup.decisions);
  } catch (error) {
    await store.writeRun({ ...run, status: 'cancelled', endedAt: new Date().toISOString() });
    throw error;
  }
  params.onEvent?.({ type: 'started', run: structuredClone(run) });

  // Measured before the new message is stored; otherwise that message would count twice, here and
  // in newMessageChars.
  const before = transcriptCharsOf(await store.readMessagesSinceDigest(threadId));
  const message = setup.continuing ? undefined : await storeMessage(params, prepared);
  const turn: Turn = {
    ...prepared,
    caps: { ...caps, budgetUsd: params.maxBudgetUsd ?? caps.budgetUsd },
    deadline,
    meter: new RunMeter(run, info?.pricing),
    family: registry.wireFamily(modelRef),
    headers: gatewayHeaders(prepared),
    budget: contextBudgetFor(info),
    message,
    framing: turnFraming(parts, params, setup),
    begunCalls: new Map(),
    approvedForChat,
  };
  const projected = projectedInputTokens({
    lastRunInputTokens: meta?.lastRunInput,
    transcriptChars: before,
    newMessageChars: await newMessageChars(turn),
  });
  return { turn, pruning: !coordinates(turn) && decidePrune(projected, turn.budget) };
}

/**
 * Counts the message as the model gets it, with its files resolved and the framing around it. A
 * continuing turn stores no message, so just the prompt's length counts.
 */
async function newMessageChars({ params, setup, framing, message }: Turn): Promise<number> {
  if (!message) return params.prompt.length;
  const resolved = await resolveFileParts(setup.files, [message]);
  return framing.open.length + framing.closing.length + transcriptCharsOf(resolved);
}

/**
 * Builds headers for account credentials alone; with any other credential or no profile there are
 * none. The workspace header is left out when its id is empty.
 */
function gatewayHeaders({ params, setup, run }: Omit<Prepared, 'waiting'>): Record<string, string> | undefined {
  if (setup.profile?.credential.kind !== 'account') return undefined;
  const { workspaceId, agentId, runId } = GATEWAY_HEADERS;
  return {
    ...(params.cloudWorkspaceId && { [workspaceId]: params.cloudWorkspaceId }),
    [agentId]: params.persona.id,
    [runId]: run.id,
  };
}
