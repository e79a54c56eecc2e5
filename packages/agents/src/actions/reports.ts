// How handed-off work reports back: what its conversation waits for, and how each of its runs ended, goes as messages
// into the conversation that handed it on, whose agent then gets a turn to read them.
import type { AgentRun, AgentRunStatus, Persona, ThreadMessage, ThreadMeta } from '@corvelane/protocol';
import { spillOver, type ResultSpill } from '../context/result-caps.ts';
import { isThreadHeld, withThreadLock } from '../threads/lock.ts';
import { textOf } from '../threads/messages/messages.ts';
import { unlessUnreadable } from '../threads/records.ts';
import type { ThreadStore } from '../threads/store.ts';
import { actionsIn, threadHasOpenQuestion, type ConversationActions } from './derive.ts';
import {
  MAX_REPORT_TURNS,
  noticeMessage,
  proposalNoticeMessage,
  reportMessage,
  reportTurnsSincePerson,
} from './relayed-messages.ts';

const MAX_REPORT_CHARS = 20_000;

/** A long report is kept whole beside the conversation that gets its beginning. */
export const packReport = (text: string, runId: string, spill: ResultSpill): Promise<string> =>
  spillOver(text, { cap: MAX_REPORT_CHARS, keep: MAX_REPORT_CHARS, key: runId, spill });

/** The last words of a conversation's agent. A digest is written in its role, but answers nobody. */
export const finalTextOf = (messages: readonly ThreadMessage[]): string =>
  messages
    .filter(({ role, metadata }) => role === 'assistant' && !metadata?.digest)
    .map((message) => textOf(message).trim())
    .findLast(Boolean) ?? '';

export const finalTextOfRun = (messages: readonly ThreadMessage[], runId: string): string =>
  finalTextOf(messages.filter(({ metadata }) => metadata?.runId === runId));

type Dispatched = ThreadMeta & { parentThreadId: string };

export const isDispatched = (meta: ThreadMeta): meta is Dispatched => Boolean(meta.parentThreadId);

export const reportsHome = (meta: ThreadMeta, status: AgentRunStatus): boolean =>
  isDispatched(meta) && (meta.reportHome !== 'failures' || ['failed', 'cancelled', 'stopped'].includes(status));

const isRunning = (runs: readonly AgentRun[]): boolean => runs.some(({ status }) => status === 'running');

export const busy = async (store: ThreadStore, threadId: string): Promise<boolean> =>
  isRunning(await store.readRuns(threadId));

/** Whether nothing more comes of a conversation by itself. */
export const settled = (
  runs: readonly AgentRun[],
  { questions, pending }: Pick<ConversationActions, 'questions' | 'pending'>,
): boolean => runs.length > 0 && !isRunning(runs) && questions.length === 0 && pending.length === 0;

/** Each run of a conversation is reported once. */
export const alreadyReported = (
  parentMessages: readonly ThreadMessage[],
  childThreadId: string,
  runId?: string,
): boolean =>
  parentMessages.some(
    ({ metadata }) => metadata?.reportOf === childThreadId && (runId === undefined || metadata.reportRunId === runId),
  );

const noticeSent = (parentMessages: readonly ThreadMessage[], id: string): boolean =>
  parentMessages.some(({ metadata }) => metadata?.noticeOf === id);

/** What a project's review says of a child's result. */
interface Review {
  pending: boolean;
  line?: string | undefined;
}

export interface SweepDependencies {
  readonly personas: readonly Persona[];
  /** The conversations that may owe something, where the caller keeps track of them; else all are looked at. */
  readonly children?: readonly ThreadMeta[];
  readonly now?: () => Date;
  /** Brings a parent up to date. */
  readonly prepare?: (parentId: string) => Promise<unknown>;
  /** Whether it is for this device to deliver to a parent. */
  readonly delivers?: (parentId: string) => boolean | Promise<boolean>;
  /** Called once for each parent before anything is written to it. */
  readonly beforeAppend?: (parentId: string) => Promise<unknown>;
  /** Whether a child is being worked on elsewhere. */
  readonly stillWorking?: (childId: string) => boolean | Promise<boolean>;
  readonly reviewOf?: (child: ThreadMeta, last: AgentRun) => Promise<Review | null | undefined>;
  readonly onAppend?: (parentId: string) => void;
  /** Gives a parent a turn; the report is absent when it only got notices. */
  readonly runTurn: (parentId: string, reportId?: string) => Promise<unknown>;
}

interface Sweep {
  readonly store: ThreadStore;
  readonly dependencies: SweepDependencies;
  readonly at: string;
  readonly written: Set<string>;
  /** The report that each parent got, if it got one. */
  readonly woken: Map<string, string | undefined>;
}

/** Delivers everything before it wakes anybody, so that a turn that fails costs no message. Run one at a time. */
export async function sweepReports(store: ThreadStore, dependencies: SweepDependencies): Promise<void> {
  const children = (dependencies.children ?? (await store.listThreads())).filter(isDispatched);
  const at = (dependencies.now?.() ?? new Date()).toISOString();
  const sweep: Sweep = { store, dependencies, at, written: new Set(), woken: new Map() };
  for (const child of children) await unlessUnreadable(deliver(sweep, child));
  for (const [parentId, reportId] of sweep.woken) await unlessUnreadable(wake(sweep, parentId, reportId));
}

async function deliver(sweep: Sweep, child: Dispatched): Promise<void> {
  const { store, dependencies } = sweep;
  const { parentThreadId: parentId } = child;
  await dependencies.prepare?.(parentId);
  if ((await dependencies.delivers?.(parentId)) === false) return;
  if ((await busy(store, parentId)) || (await busy(store, child.id))) return;
  // A turn that is about to begin is in no record yet, and nobody else's report is to wait for its end.
  if (isThreadHeld(parentId)) return;
  await withThreadLock(parentId, async () => {
    // A turn may have come first.
    if (await busy(store, parentId)) return;
    const actions = await store.fromTranscript(child.id, actionsIn);
    const received = await store.fromTranscript(parentId, deliveredIn);
    await append(sweep, parentId, noticesFor(sweep, child, actions, received));
    await report(sweep, child, actions, received);
  });
}

const deliveredIn = (messages: ThreadMessage[]): ThreadMessage[] =>
  messages.filter(({ metadata }) => metadata?.reportOf !== undefined || metadata?.noticeOf !== undefined);

function noticesFor(
  { dependencies: { personas }, at }: Sweep,
  { id: threadId, agentId, title }: Dispatched,
  { questions, pending }: ConversationActions,
  received: readonly ThreadMessage[],
): ThreadMessage[] {
  const from = { threadId, agentId, agentName: nameOf(personas, agentId) };
  const isNew = ({ id }: { id: string }): boolean => !noticeSent(received, id);
  return [
    ...questions
      .filter(isNew)
      .map(({ id: questionId, question }) => noticeMessage({ ...from, questionId, title, question }, at)),
    ...pending.filter(isNew).map(({ id: actionId, action }) => {
      const targetName = nameOf(personas, action.agent);
      return proposalNoticeMessage({ ...from, actionId, targetName, actionTitle: action.title }, at);
    }),
  ];
}

const nameOf = (personas: readonly Persona[], agentId: string): string =>
  personas.find(({ id }) => id === agentId)?.name ?? agentId;

async function report(
  sweep: Sweep,
  child: Dispatched,
  actions: ConversationActions,
  received: readonly ThreadMessage[],
): Promise<void> {
  const { store, dependencies, at } = sweep;
  const { id: threadId, parentThreadId: parentId, agentId, title } = child;
  const runs = await store.readRuns(threadId);
  const last = runs.at(-1);
  if (!last || !settled(runs, actions) || (await dependencies.stillWorking?.(threadId))) return;
  if (alreadyReported(received, threadId, last.id) || !reportsHome(child, last.status)) return;
  const review = await dependencies.reviewOf?.(child, last);
  if (review?.pending) return;

  const finalText = await packReport(finalTextOf(await store.readMessages(threadId)), last.id, async (key, text) => {
    await openParent(sweep, parentId);
    await store.writeResult(parentId, key, text);
  });
  const { id: runId, status, errorMessage, touchedPages } = last;
  const agentName = nameOf(dependencies.personas, agentId);
  const outcome = { threadId, runId, agentName, title, status, errorMessage, finalText, touchedPages };
  const message = reportMessage({ ...outcome, review: review?.line }, at);
  await append(sweep, parentId, [message]);
  sweep.woken.set(parentId, message.id);
}

async function openParent({ dependencies, written }: Sweep, parentId: string): Promise<void> {
  if (written.has(parentId)) return;
  await dependencies.beforeAppend?.(parentId);
  written.add(parentId);
}

async function append(sweep: Sweep, parentId: string, messages: readonly ThreadMessage[]): Promise<void> {
  if (messages.length === 0) return;
  await openParent(sweep, parentId);
  await sweep.store.appendMessages(parentId, messages);
  if (!sweep.woken.has(parentId)) sweep.woken.set(parentId, undefined);
}

async function wake({ store, dependencies }: Sweep, parentId: string, reportId: string | undefined): Promise<void> {
  dependencies.onAppend?.(parentId);
  const messages = await store.readMessages(parentId);
  if (reportTurnsSincePerson(messages) > MAX_REPORT_TURNS || threadHasOpenQuestion(messages)) return;
  await dependencies.runTurn(parentId, reportId);
}
