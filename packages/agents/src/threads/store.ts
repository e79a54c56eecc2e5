import { join } from 'node:path';
import type { AgentRun, RunsOn, ThreadMessage, ThreadMeta } from '@corvelane/protocol';
import { FileRows } from './file-rows.ts';
import { keysIn, namesIn, ThreadFolders } from './folder.ts';
import * as files from './kept-files.ts';
import { hiddenStub, type RunEndOptions, type ThreadChoices, type ThreadLineage } from './metas/meta-changes.ts';
import * as metas from './metas/metas.ts';
import * as spend from './metas/month-spend.ts';
import type { ThreadRemote } from './remote.ts';
import * as runs from './runs.ts';
import { now, type ThreadState } from './state.ts';
import * as transcripts from './transcripts/transcripts.ts';
import { keepUnfinished, UnfinishedReply } from './transcripts/unfinished-replies.ts';

/** The person can choose before the first message, so a choice names the agent that it would go to. */
type Choice<T> = { agentId: string } & T;

/**
 * Keeps the conversations of a workspace on disk, each in a folder of its own, and is the only writer there. It keeps
 * its own short changes apart; whole turns are kept apart by the thread lock, which callers take.
 */
export class ThreadStore {
  readonly #state: ThreadState;

  constructor(workspaceRoot: string, remote: ThreadRemote | null = null) {
    this.#state = { folders: new ThreadFolders(workspaceRoot), rows: new FileRows(), remote };
  }

  /** Names this folder among those that hold the same conversations; null where there is no other. */
  get replicaId(): string | null {
    return this.#state.remote?.replicaId ?? null;
  }

  dirOf = (threadId: string) => this.#state.folders.of(threadId);

  readMessages = (threadId: string) => transcripts.readMessages(this.#state, threadId);
  readMessagesSinceDigest = (threadId: string) => transcripts.readMessagesSinceDigest(this.#state, threadId);
  /**
   * What a function makes of a transcript, made again only when the transcript changed: for lists over all
   * conversations. Pass the same function each time, and do not change what it made.
   */
  fromTranscript = <T>(threadId: string, derive: (messages: ThreadMessage[]) => T) =>
    transcripts.fromTranscript(this.#state, threadId, derive);
  /** Leaves out messages whose ids the transcript holds, so that delivering twice is harmless. */
  appendMessages = (threadId: string, messages: readonly ThreadMessage[]) =>
    transcripts.appendMessages(this.#state, threadId, messages);
  appendMessage = (threadId: string, message: ThreadMessage) => this.appendMessages(threadId, [message]);
  rewriteMessages = (threadId: string, messages: readonly ThreadMessage[]) =>
    transcripts.rewriteMessages(this.#state, threadId, () => messages);
  /** Changes messages where they stand, among whatever came in meanwhile. What it was given, answered, changes nothing. */
  changeMessages = (threadId: string, change: (held: readonly ThreadMessage[]) => readonly ThreadMessage[]) =>
    transcripts.rewriteMessages(this.#state, threadId, change);

  /** Lets the person's other devices know of what was written, unless they are out of reach. */
  tellOthers = async (threadId: string): Promise<void> => this.#state.remote?.tellOthers(threadId);

  readMeta = (threadId: string) => metas.readMeta(this.#state, threadId);
  /** Prefer `patchMeta` or `changeMeta`: what was read before may be old by now. */
  writeMeta = (meta: ThreadMeta) => this.changeMeta(meta.id, () => meta);
  patchMeta = (threadId: string, patch: Partial<ThreadMeta>) =>
    this.changeMeta(threadId, (meta) => meta && { ...meta, ...patch });
  changeMeta = <Changed extends ThreadMeta | null>(threadId: string, change: (meta: ThreadMeta | null) => Changed) =>
    metas.changeMeta(this.#state, threadId, change);
  /** Null: no folder limit. An empty list: no folder at all. */
  setSources = (
    threadId: string,
    { agentId, webOff, scopeFolders }: Choice<{ webOff: boolean; scopeFolders: string[] | null }>,
  ) => metas.choose(this.#state, threadId, agentId, { webOff, scopeFolders: scopeFolders ?? undefined });
  setConnectorsOff = (threadId: string, { agentId, connectorsOff }: Choice<{ connectorsOff: string[] }>) =>
    metas.choose(this.#state, threadId, agentId, { connectorsOff });
  setRunsOn = (threadId: string, { agentId, runsOn }: Choice<{ runsOn: RunsOn }>) =>
    metas.choose(this.#state, threadId, agentId, { runsOn });

  /** Also of a conversation that is deleted. */
  limitsOf = (threadId: string) => metas.limitsOf(this.#state, threadId);

  threadIds = () => metas.threadIds(this.#state);
  /** The most recently changed first, hidden ones included. */
  listThreads = (agentId?: string) => metas.listThreads(this.#state, agentId);
  deleteThread = (threadId: string) => metas.deleteThread(this.#state, threadId);

  startRun = (run: AgentRun, lineage: ThreadLineage = {}, choices: ThreadChoices = {}) =>
    runs.startRun(this.#state, run, lineage, choices);
  recordRunEnd = (run: AgentRun, options: RunEndOptions = {}) => runs.recordRunEnd(this.#state, run, options);
  writeRun = (run: AgentRun) => runs.writeRun(this.#state, run);
  readRunFile = (threadId: string, runId: string) => runs.readRunFile(this.#state, threadId, runId);
  /** The oldest first. */
  readRuns = (threadId: string) => runs.readRuns(this.#state, threadId);
  readRun = (runId: string) => runs.readRun(this.#state, runId);
  /** Clears an ended run from the Inbox. */
  dismissRun = (runId: string, at: string) => runs.dismissRun(this.#state, runId, at);
  /** The newest first. */
  listRuns = (agentId?: string) => runs.listRuns(this.#state, agentId);
  markInterrupted = (run: AgentRun) => runs.markInterrupted(this.#state, run.threadId, [run]);
  /** Ends the runs that this device left running when it stopped, tells of each, and answers their number. */
  reconcileInterruptedRuns = (liveRunIds: readonly string[] = [], tell: (run: AgentRun) => void = () => undefined) =>
    runs.reconcileInterruptedRuns(this.#state, liveRunIds, tell);

  /** Keeps a reply while it comes. `message` answers it as far as it is. */
  unfinishedReply = ({ threadId, id }: AgentRun, message: () => ThreadMessage | undefined) =>
    new UnfinishedReply(this.#state.folders.unfinished(threadId, id), message);
  /** Puts into the transcript what a run said that will say no more. */
  keepUnfinished = (run: AgentRun) => keepUnfinished(this.#state, run);

  writeResult = (threadId: string, key: string, text: string) =>
    files.writeText(this.#state, { threadId, kind: 'result', key }, text);
  /** For a thread whose first run has not started: the cloud must hear of the thread before its text. */
  writeResultAhead = async (threadId: string, agentId: string, key: string, text: string) => {
    await this.changeMeta(threadId, (meta) => (meta ? null : hiddenStub(threadId, agentId, now())));
    await this.writeResult(threadId, key, text);
  };
  readResult = (threadId: string, key: string) => files.readText(this.#state, { threadId, kind: 'result', key });
  listResults = async (threadId: string) => keysIn(join(this.dirOf(threadId), 'results'), '.txt');
  writeExtract = (threadId: string, key: string, text: string) =>
    files.writeText(this.#state, { threadId, kind: 'extract', key }, text);
  readExtract = (threadId: string, key: string) => files.readText(this.#state, { threadId, kind: 'extract', key });
  listExtracts = async (threadId: string) => keysIn(join(this.dirOf(threadId), 'extracts'), '.txt');
  writeFile = (threadId: string, fileId: string, bytes: Uint8Array) =>
    files.writeFile(this.#state, threadId, fileId, bytes);
  readFile = (threadId: string, fileId: string) => files.readFile(this.#state, threadId, fileId);
  fileSize = (threadId: string, fileId: string) => files.fileSize(this.#state, threadId, fileId);
  listFiles = async (threadId: string) => namesIn(join(this.dirOf(threadId), 'files'));

  /** What an agent spent in a calendar month, on all devices where the cloud counts it. */
  monthSpendUsd = (agentId: string, at = new Date()) => spend.monthSpendUsd(this.#state, agentId, at);
  /** The same for several agents at once, counted on this device alone. */
  monthSpendByPersona = (agentIds: readonly string[], at = new Date()) =>
    spend.monthSpendByPersona(this.#state, agentIds, at);
  threadMonthSpendUsd = (meta: ThreadMeta, month: string) => spend.threadMonthSpendUsd(this.#state, meta, month);
}
