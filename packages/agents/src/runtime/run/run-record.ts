// The record of a run, from its start to what it did.
import { documentBasename, type AgentRun, type CostStatus, type ModelInfo, type ThreadMeta } from '@corvelane/protocol';
import { externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import type { ThreadLineage } from '../../threads/metas/meta-changes.ts';
import type { ToolContext } from '../../tools/context.ts';
import type { TurnModel } from '../turn/turn-model.ts';
import type { AgentTurnParams } from '../turn/turn-params.ts';

export interface TurnIdentity extends TurnModel {
  readonly runId: string;
  readonly threadId: string;
  readonly startedAt: string;
  /** Null before the conversation's first run. */
  readonly meta: ThreadMeta | null;
  readonly info: ModelInfo | null;
}

const MAX_TITLE_CHARS = 120;

/** What a run or a conversation is called that nobody gave a title. */
export function titleFor({
  prompt,
  attachments = [],
  contextPaths = [],
}: Pick<AgentTurnParams, 'prompt' | 'attachments' | 'contextPaths'>): string {
  if (prompt.trim()) return prompt.slice(0, MAX_TITLE_CHARS);
  const [path] = contextPaths;
  return attachments[0]?.name ?? (path === undefined ? '' : documentBasename(path));
}

export function newRun(params: AgentTurnParams, identity: TurnIdentity): AgentRun {
  const { persona, project, ranOn, parentRunId, spawnDepth, taskId, subtaskId, occurrenceId } = params;
  const { runId, threadId, startedAt, modelRef, modelWanted } = identity;
  return present({
    id: runId,
    agentId: persona.id,
    trigger: params.trigger ?? 'chat',
    status: 'running',
    startedAt,
    costUsd: 0,
    costStatus: costStatusOf(identity),
    touchedPages: [],
    sources: [],
    title: params.title ?? titleFor(params),
    threadId,
    modelRef,
    modelWanted,
    ranOn,
    parentRunId,
    spawnDepth,
    taskId,
    subtaskId,
    occurrenceId,
    projectId: project?.id,
    projectRole: project?.role,
  });
}

function costStatusOf({ modelRef, info }: TurnIdentity): CostStatus {
  if (externalAgentOf(modelRef)) return 'plan';
  return info?.pricing ? 'estimated' : 'unknown';
}

/** The first attempt of a run that is taken up again; it had the same id. */
export const earlierAttemptOf = async (
  { runId, store }: Pick<AgentTurnParams, 'runId' | 'store'>,
  threadId: string,
): Promise<AgentRun | null> => (runId === undefined ? null : store.readRunFile(threadId, runId));

export function carryEarlierAttempt(run: AgentRun, context: ToolContext, earlier: AgentRun | null): void {
  if (!earlier) return;
  run.startedAt = earlier.startedAt;
  if (earlier.usage) {
    const { usage, costUsd, costStatus } = earlier;
    Object.assign(run, { usage, costUsd, costStatus });
  }
  for (const path of earlier.touchedPages) context.touchedPages.add(path);
  for (const folder of earlier.sources ?? []) context.sources.add(folder);
}

export function noteWhatItDid(
  run: AgentRun,
  { touchedPages, sources }: Pick<ToolContext, 'touchedPages' | 'sources'>,
  needsReconnect: ReadonlySet<string>,
): void {
  run.touchedPages = [...touchedPages];
  run.sources = [...sources];
  if (needsReconnect.size > 0) run.needsReconnect = [...needsReconnect];
}

/** Where the conversation stands, for the meta that its first run writes. */
export function threadLineage(params: AgentTurnParams): ThreadLineage {
  const { parentThreadId, parentRunId, spawnDepth, ancestorIds, reportHome, hidden, project } = params;
  return present({
    parentThreadId,
    parentRunId,
    spawnDepth,
    ancestorIds: ancestorIds && [...ancestorIds],
    reportHome,
    hidden: hidden || undefined,
    projectId: project?.id,
    projectRole: project?.role,
    reviewOf: project?.reviewOf?.threadId,
    reviewOfRun: project?.reviewOf?.runId,
  });
}

/** Without the keys that hold nothing, which would show in the stored record's events. */
const present = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
