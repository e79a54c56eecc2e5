import { RpcError, UNKNOWN_AGENT, type AgentRun, type Persona, type ThreadMeta } from '@corvelane/protocol';
import { runCapsFor } from '../runtime/run/run-caps.ts';
import type { ApprovalDecision } from '../runtime/turn/turn-params.ts';
import type { TurnToStart } from './orchestrator.ts';
import type { OrchestratorServices } from './services.ts';

export interface Continuation extends Partial<TurnToStart> {
  /** The person's answers to what the conversation waits for. */
  readonly decisions?: readonly ApprovalDecision[];
  /** The run that stopped at a limit and is to go on, with what is left of its budget. */
  readonly continues?: string;
}

/** The next turn of a conversation, with the agent that has it. */
export async function nextTurn(
  { store, isReadOnlyTask }: Pick<OrchestratorServices, 'store' | 'isReadOnlyTask'>,
  threadId: string,
  { decisions = [], continues, ...options }: Continuation,
  readPersonas: () => Promise<readonly Persona[]>,
): Promise<TurnToStart> {
  const meta = await store.readMeta(threadId);
  if (!meta) throw new Error(`conversation not found: ${threadId}`);
  const personas = options.personas ?? (await readPersonas());
  const persona = personas.find(({ id }) => id === meta.agentId);
  if (!persona) throw new RpcError(`unknown agent: ${meta.agentId}`, UNKNOWN_AGENT);
  const runs = await store.readRuns(threadId);
  const budget = budgetLeft(
    persona,
    runs.find(({ id }) => id === continues),
  );
  const [first] = runs;
  // What a task may not change it may not change after an answer either.
  const readOnly = first?.taskId !== undefined && (await isReadOnlyTask?.(first.taskId));
  return {
    persona,
    prompt: '',
    threadId,
    trigger: first?.trigger ?? 'chat',
    ...options,
    ...(readOnly && { readOnly }),
    personas,
    ...(budget !== undefined && { maxBudgetUsd: budget }),
    ...(decisions.length > 0 ? { approvalDecisions: decisions } : { continueFromTranscript: true }),
    ...lineageOf(meta),
  };
}

/** Nothing for a run that a subscription paid, or that has used all of it: the next one has a budget of its own. */
function budgetLeft(persona: Persona, run: AgentRun | undefined): number | undefined {
  if (!run || run.costStatus === 'plan') return undefined;
  const left = runCapsFor(persona).budgetUsd - run.costUsd;
  return left > 0 ? left : undefined;
}

/** The conversation's place in a chain of hand-offs always holds, or the chain could grow without end. */
export function lineageOf({ parentRunId, parentThreadId, spawnDepth, ancestorIds }: ThreadMeta): Partial<TurnToStart> {
  return {
    ...(parentRunId !== undefined && { parentRunId }),
    ...(parentThreadId !== undefined && { parentThreadId }),
    ...(spawnDepth !== undefined && { spawnDepth }),
    ...(ancestorIds && { ancestorIds }),
  };
}
