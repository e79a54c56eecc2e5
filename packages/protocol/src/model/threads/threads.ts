import { openRecord, z } from '../../util/schema.ts';
import { Usage } from '../agents/costs.ts';
import { ThreadExternal } from '../agents/external-agents.ts';
import { OfferAnswer, OfferKind } from './offers.ts';
import { DispatchOutcome } from './run-actions.ts';
import { AgentRunStatus } from './runs.ts';
import { CostStatus, ProjectRole, RunsOn } from '../vocabulary.ts';

export const THREAD_META_VERSION = 5;

/** When handed-off work reports back: after every run, or only after one that did not succeed. */
export const ReportHome = z.enum(['always', 'failures']);
export type ReportHome = z.infer<typeof ReportHome>;

const count = z.int().min(0);
const texts = z.array(z.string()).optional();

/** One conversation with one agent. */
export const ThreadMeta = openRecord({
  id: z.string(),
  metaVersion: z.int().min(1).optional(),
  agentId: z.string(),
  title: z.string().default(''),
  createdAt: z.string(),
  updatedAt: z.string(),
  lastStatus: AgentRunStatus.optional(),
  /** The model that the latest run used. */
  modelRef: z.string().optional(),
  /** The model that the person chose for this conversation; never an agent's default. */
  runModelRef: z.string().optional(),
  external: ThreadExternal.optional(),
  /** The totals are those of all ended runs; runs paid by a subscription cost 0. */
  usage: Usage.prefault({}),
  costUsd: z.number().min(0).default(0),
  costStatus: CostStatus.default('estimated'),
  runCount: count.default(0),
  /** Input tokens of the latest model request, from which the next turn's context is estimated. */
  lastRunInput: count.optional(),
  /** How many digests of the conversation were written. */
  compactionSeq: count.default(0),
  /** `runCount` when the last digest was written, and when writing one last failed. */
  digestedAtRun: count.optional(),
  digestFailedAtRun: count.optional(),
  /** Settled at the first run, which keeps the model's prompt cache valid. What the person adds later joins them. */
  skillKeys: texts,
  connectorIds: texts,
  /** The thread and run that handed this one its work. */
  parentThreadId: z.string().optional(),
  parentRunId: z.string().optional(),
  spawnDepth: count.optional(),
  /** Agent ids up the chain of hand-offs. */
  ancestorIds: texts,
  /** Absent means "always". */
  reportHome: ReportHome.optional(),
  /** Not listed among the person's conversations. */
  hidden: z.boolean().optional(),
  projectId: z.string().optional(),
  projectRole: ProjectRole.optional(),
  /** For a review: the project thread, and the run of it, that it grades. */
  reviewOf: z.string().optional(),
  reviewOfRun: z.string().optional(),
  /** Connectors that the person switched off here. */
  connectorsOff: texts,
  /** Connector tools that the person allowed for the whole conversation. */
  connectorApprovals: texts,
  /** By tool, the connector that it was allowed for; nothing for those allowed before this was noted. */
  approvedConnectors: z.record(z.string(), z.string()).optional(),
  /** Tools loaded into this conversation; the list only grows. */
  loadedTools: texts,
  /** Empty: the agent had no memory at the first run. Absent: there was no first run. */
  memory: z.string().optional(),
  /** Connectors whose prompt blocks were sent, and so are sent again. */
  promptConnectorIds: texts,
  /** Paths that the transcript holds only in part, and that must not be replaced whole. */
  partialReads: texts,
  /** Digests of the files that the transcript holds whole, by their paths: one that has changed must be read again. */
  knownTexts: z.record(z.string(), z.string()).optional(),
  webOff: z.boolean().optional(),
  /** Folders whose notes have appeared here. */
  seenFolderNotes: texts,
  /** Absent: no fence. An empty list: no folder at all. */
  scopeFolders: texts,
  /** Absent: on this device. */
  runsOn: RunsOn.optional(),
});
export type ThreadMeta = z.infer<typeof ThreadMeta>;

/** What the system notes about a message. Decisions and answers are messages of their own; none edits another. */
export const MessageMetadata = openRecord({
  runId: z.string().optional(),
  modelRef: z.string().optional(),
  at: z.string().optional(),
  /** The message stands for everything before it. */
  digest: z.boolean().optional(),
  digestSeq: count.optional(),
  /** The handed-off thread, its run and that run's status, whose report this message delivers. */
  reportOf: z.string().optional(),
  reportStatus: AgentRunStatus.optional(),
  reportRunId: z.string().optional(),
  /** The message was added by a project to its coordinator's conversation. */
  projectNote: z.enum(['created', 'event']).optional(),
  /** The follow-up that came due. */
  followUpOf: z.string().optional(),
  /** The question or proposal that this message relays from another thread. */
  noticeOf: z.string().optional(),
  noticeKind: z.enum(['question', 'proposal']).optional(),
  noticeThreadId: z.string().optional(),
  noticeAgentId: z.string().optional(),
  /** The checkpoint whose proposed canvas edit could not be drawn. */
  canvasRenderFailureOf: z.string().optional(),
  /** The proposal (its tool call id) that this message decides. */
  resolvedProposal: z.string().optional(),
  resolution: DispatchOutcome.optional(),
  /** This message made an offer; the three after it name the offering message that was answered or carried out. */
  offerOf: OfferKind.optional(),
  offerResolved: z.string().optional(),
  offerAnswer: OfferAnswer.optional(),
  offerCreated: z.string().optional(),
});
export type MessageMetadata = z.infer<typeof MessageMetadata>;

export const ThreadMessage = openRecord({
  id: z.string(),
  role: z.enum(['system', 'user', 'assistant']),
  /** As the agent runtime writes them. */
  parts: z.array(z.unknown()),
  metadata: MessageMetadata.optional(),
});
export type ThreadMessage = z.infer<typeof ThreadMessage>;

export function threadVisibleToPerson(meta: Pick<ThreadMeta, 'hidden'>): boolean {
  return meta.hidden !== true;
}

/** Whether a message brings something from elsewhere instead of what somebody wrote here. */
export function isRelayedMessage(metadata: MessageMetadata | undefined): boolean {
  const source = metadata?.reportOf ?? metadata?.noticeOf ?? metadata?.followUpOf ?? metadata?.canvasRenderFailureOf;
  return source !== undefined;
}

/** Whether it is the person's word, and nothing that the application wrote in the person's role. */
export const isPersonsWord = ({ role, metadata }: Pick<ThreadMessage, 'role' | 'metadata'>): boolean =>
  role === 'user' && !isRelayedMessage(metadata) && metadata?.projectNote === undefined;
