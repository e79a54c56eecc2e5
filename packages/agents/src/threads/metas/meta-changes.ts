// How a thread's meta follows its runs.
import type { AgentRun, ThreadMeta } from '@corvelane/protocol';
import { worstCostStatus } from '@corvelane/protocol/model/agents/costs';
import { addUsage, emptyUsage } from '../../runtime/run/usage.ts';
import { carriedFrom } from '../records.ts';

/** Where a thread stands in a chain of hand-offs and in a project; fixed by its first run. */
export type ThreadLineage = Partial<
  Pick<
    ThreadMeta,
    | 'parentThreadId'
    | 'parentRunId'
    | 'spawnDepth'
    | 'ancestorIds'
    | 'reportHome'
    | 'hidden'
    | 'projectId'
    | 'projectRole'
    | 'reviewOf'
    | 'reviewOfRun'
  >
>;

/** What the person chose for a conversation, with a message or before it. Absent: as it was. */
export interface ThreadChoices {
  /** The empty text lets go of the conversation's model. */
  readonly modelRef?: string | undefined;
  readonly connectorsOff?: readonly string[] | undefined;
  readonly webOff?: boolean | undefined;
  /** Null: no folder limit. */
  readonly scopeFolders?: readonly string[] | null | undefined;
}

const nothingSpent = { costUsd: 0, runCount: 0, compactionSeq: 0 } as const;

/** Holds what the person chose for a conversation before its first message. */
export function hiddenStub(threadId: string, agentId: string, now: string): ThreadMeta {
  const dates = { createdAt: now, updatedAt: now };
  const spent = { ...nothingSpent, usage: emptyUsage(), costStatus: 'estimated' } as const;
  return { id: threadId, agentId, title: '', ...dates, ...spent, hidden: true };
}

/**
 * The meta of a thread whose first run starts. Of a stub it keeps what the person chose, but not that it was hidden. A
 * project's own conversation is there before its first run and stays what it is, and so does one whose first run was cut
 * off. What was chosen with the message is kept at once as well: a run that is cut off must not go on without its limits.
 */
export function startedMeta(
  run: AgentRun,
  stub: ThreadMeta | null,
  lineage: ThreadLineage,
  choices: ThreadChoices,
): ThreadMeta {
  const {
    connectorsOff = choices.connectorsOff && [...choices.connectorsOff],
    webOff = choices.webOff,
    scopeFolders = choices.scopeFolders ? [...choices.scopeFolders] : undefined,
    runsOn = run.ranOn === 'cloud' ? 'cloud' : undefined,
    projectId,
    projectRole,
    hidden,
    reportHome,
    reviewOf,
    reviewOfRun,
    lastStatus,
  } = stub ?? {};
  return {
    id: run.threadId,
    agentId: run.agentId,
    title: run.title || (stub?.title ?? ''),
    createdAt: stub?.createdAt ?? run.startedAt,
    updatedAt: run.startedAt,
    lastStatus: 'running',
    ...nothingSpent,
    usage: emptyUsage(),
    costStatus: 'actual',
    modelRef: run.modelRef,
    runModelRef: (choices.modelRef ?? stub?.runModelRef) || undefined,
    connectorsOff,
    webOff,
    scopeFolders,
    runsOn,
    ...((projectId !== undefined || lastStatus) && {
      projectId,
      projectRole,
      hidden,
      reportHome,
      reviewOf,
      reviewOfRun,
    }),
    ...lineage,
  };
}

/** What a run tells its thread at the end. */
export interface RunEndOptions {
  title?: string | undefined;
  /** The person's choice of model; the empty text takes it back. */
  runModelRef?: string | undefined;
  /** Added to what the first run settled. */
  skillKeys?: string[] | undefined;
  /** These four are fixed by the thread's first run; later ones change nothing. */
  connectorsOff?: string[] | undefined;
  webOff?: boolean | undefined;
  scopeFolders?: string[] | undefined;
  memory?: string | undefined;
  /** Added to what the thread has. */
  connectorIds?: readonly string[] | undefined;
  loadedTools?: readonly string[] | undefined;
  promptConnectorIds?: readonly string[] | undefined;
  /** In place of what the thread has. */
  partialReads?: readonly string[] | undefined;
  knownTexts?: ThreadMeta['knownTexts'];
  seenFolderNotes?: readonly string[] | undefined;
  lastRequestInput?: number | undefined;
}

export function endedMeta(run: AgentRun, options: RunEndOptions, stored: ThreadMeta | null, now: string): ThreadMeta {
  const prior = stored ?? {
    ...hiddenStub(run.threadId, run.agentId, now),
    hidden: undefined,
    title: options.title ?? run.title,
    createdAt: run.startedAt,
    costStatus: run.costStatus,
  };
  const carried = carriedFrom(prior);
  const { connectorsOff, webOff, scopeFolders, memory } = options;
  return {
    connectorsOff,
    webOff,
    scopeFolders,
    memory,
    ...carried,
    id: run.threadId,
    agentId: run.agentId,
    updatedAt: now,
    lastStatus: run.status,
    usage: addUsage(carried.usage, run.usage ?? emptyUsage()),
    // A subscription's costs stay with the run.
    costUsd: carried.costUsd + (run.costStatus === 'plan' ? 0 : run.costUsd),
    costStatus: worstCostStatus([carried.costStatus, run.costStatus]),
    runCount: carried.runCount + 1,
    lastRunInput: options.lastRequestInput ?? run.usage?.input,
    modelRef: run.modelRef,
    runModelRef: (options.runModelRef ?? prior.runModelRef) || undefined,
    // None at all is a choice as well.
    skillKeys: prior.skillKeys ? [...new Set([...prior.skillKeys, ...(options.skillKeys ?? [])])] : options.skillKeys,
    connectorIds: filled([...(prior.connectorIds ?? []), ...(options.connectorIds ?? [])]),
    loadedTools: filled([...(prior.loadedTools ?? []), ...(options.loadedTools ?? [])]),
    promptConnectorIds: filled([...(prior.promptConnectorIds ?? []), ...(options.promptConnectorIds ?? [])]),
    partialReads: filled(options.partialReads ?? prior.partialReads ?? []),
    knownTexts: options.knownTexts ?? prior.knownTexts,
    seenFolderNotes: filled(options.seenFolderNotes ?? prior.seenFolderNotes ?? []),
  };
}

/** Each entry once, or nothing at all. */
const filled = (texts: readonly string[]): string[] | undefined => (texts.length > 0 ? [...new Set(texts)] : undefined);
