// Work that was handed on tells those who handed it on what came of it.
import { unlessUnreadable } from '@corvelane/agents';
import { actionsIn } from '@corvelane/agents/actions/derive';
import { reportMessage } from '@corvelane/agents/actions/relayed-messages';
import {
  alreadyReported,
  busy,
  isDispatched,
  reportsHome,
  settled,
  sweepReports,
} from '@corvelane/agents/actions/reports';
import { isThreadHeld, withThreadLock } from '@corvelane/agents/threads/lock';
import type { AgentRunStatus, Occurrence, ThreadMeta } from '@corvelane/protocol';
import { inBackground, Repeated } from '../../background.ts';
import { isLive } from '../../occurrences/store.ts';
import { nowOf, type SchedulerState } from '../state.ts';
import { tellsOf } from './own-work.ts';
import { wake } from './waking.ts';

type Parents = Map<string, ThreadMeta | null>;

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * Looks only at what may owe something: a conversation that has told all it will is let go until something happens in it.
 */
export class ReportSweeper {
  readonly #state: SchedulerState;
  readonly #sweeps = new Repeated(() => this.#state.orchestrator.reportSweeps.run(() => this.#sweep()));
  /** Conversations of handed-on work that may have something to tell. Null: nobody has looked yet. */
  #children: Set<string> | null = null;
  readonly #touched = new Set<string>();
  /** Occurrences that ended and may never have had a conversation to tell of it. */
  readonly #ended = new Set<string>();
  /** Conversations that were told something and may not have read it. */
  readonly #owed = new Set<string>();

  constructor(state: SchedulerState) {
    this.#state = state;
  }

  touched = (threadId: string): void => void this.#touched.add(threadId);

  /** Its conversations count as being at work until now, whatever they looked like. */
  async occurrenceEnded(occurrence: Occurrence): Promise<void> {
    if (occurrence.parentThreadId !== undefined) this.#ended.add(occurrence.id);
    for (const threadId of await this.#state.runs.threadsOf(occurrence)) this.touched(threadId);
    this.sweep();
  }

  /** Nobody waits for the turns that come of it. */
  sweep = (): void => inBackground(this.swept(), 'reports of handed-on work could not be delivered');
  swept = (): Promise<void> => this.#sweeps.ask();

  async #sweep(): Promise<void> {
    const { orchestrator } = this.#state;
    this.#children ??= await this.#lookAround();
    const children = await this.#candidates(this.#children);
    const working = await this.#working();
    const parents = await this.#parentsOf(children);
    await sweepReports(orchestrator.store, {
      children,
      personas: await orchestrator.personas(),
      now: () => new Date(this.#state.clock.now()),
      delivers: (parentId) => deliversTo(parents.get(parentId)),
      stillWorking: (childId) => working.has(childId),
      reviewOf: async (child, last) => {
        const review = await this.#state.projects?.reviewOf(child, last);
        return (
          review && { pending: review.pending, ...(!review.pending && review.line !== null && { line: review.line }) }
        );
      },
      onAppend: (parentId) => this.#told(parentId),
      runTurn: async () => undefined,
    });
    for (const child of children) {
      if (!working.has(child.id) && (await this.#hasToldAll(child, parents))) this.#children.delete(child.id);
    }
    for (const id of this.#ended) if (await this.#tellOfSilentEnd(id)) this.#ended.delete(id);
    for (const id of this.#owed) inBackground(this.#wake(id), `conversation ${id} could not be woken`);
  }

  /** A conversation was told something. Its agent reads that now, or as soon as it may have a turn. */
  wake(threadId: string): Promise<void> {
    this.#owed.add(threadId);
    return this.#wake(threadId);
  }

  async #wake(threadId: string): Promise<void> {
    if (await wake(this.#state, threadId)) this.#owed.delete(threadId);
  }

  #told(parentId: string): void {
    this.#state.events.emit({ type: 'thread.changed', threadId: parentId });
    this.#owed.add(parentId);
  }

  /** What an earlier process may have left untold or unread. It told everything older while it still ran. */
  async #lookAround(): Promise<Set<string>> {
    const { orchestrator, occurrences } = this.#state;
    const metas = await orchestrator.store.listThreads();
    const since = new Date(Date.parse(metas[0]?.updatedAt ?? '') - WEEK_MS || 0).toISOString();
    // Projects hear also of other things than work that is done.
    for (const { id, projectRole } of metas) if (projectRole === 'coordinator') this.#owed.add(id);
    const children = metas.filter(isDispatched).filter(({ updatedAt }) => updatedAt >= since);
    // Only its messages and runs tell whether a conversation has read what came: being told changes it as a turn does.
    for (const { parentThreadId } of children) this.#owed.add(parentThreadId);
    for (const occurrence of await occurrences.list()) if (endedSilently(occurrence)) this.#ended.add(occurrence.id);
    return new Set(children.map(({ id }) => id));
  }

  async #candidates(children: Set<string>): Promise<ThreadMeta[]> {
    const { orchestrator, brought } = this.#state;
    const { store } = orchestrator;
    for (const id of this.#touched) children.add(id);
    this.#touched.clear();
    const found: ThreadMeta[] = [];
    for (const id of children) {
      const meta = brought.has(id) ? null : await unlessUnreadable(store.readMeta(id));
      if (meta && isDispatched(meta) && (await unlessUnreadable(tellsOf(store, meta)))) found.push(meta);
      else children.delete(id);
    }
    return found;
  }

  async #parentsOf(children: readonly ThreadMeta[]): Promise<Parents> {
    const { store } = this.#state.orchestrator;
    const ids = new Set(children.map(({ parentThreadId = '' }) => parentThreadId));
    return new Map(
      await Promise.all(Array.from(ids, async (id) => [id, await unlessUnreadable(store.readMeta(id))] as const)),
    );
  }

  /** A conversation looks finished between two tries, and while its result waits for a verdict. */
  async #working(): Promise<ReadonlySet<string>> {
    const { occurrences, runs } = this.#state;
    const threads = await Promise.all((await occurrences.live()).map((occurrence) => runs.threadsOf(occurrence)));
    return new Set(threads.flat());
  }

  async #hasToldAll(child: ThreadMeta, parents: Parents): Promise<boolean> {
    const { store } = this.#state.orchestrator;
    const { id, parentThreadId = '' } = child;
    if (!deliversTo(parents.get(parentThreadId))) return true;
    const runs = await store.readRuns(id);
    const last = runs.at(-1);
    if (!last || !settled(runs, await store.fromTranscript(id, actionsIn))) return false;
    return !reportsHome(child, last.status) || alreadyReported(await store.readMessages(parentThreadId), id, last.id);
  }

  /** Whoever handed work on hears of its end also when its agent never came to begin. Answers whether that is settled. */
  async #tellOfSilentEnd(id: string): Promise<boolean> {
    const { occurrences, orchestrator, tasks } = this.#state;
    const { store } = orchestrator;
    const occurrence = await occurrences.read(id);
    const parentId = occurrence?.parentThreadId;
    if (!occurrence || !endedSilently(occurrence) || parentId === undefined) return true;
    const status = STATUS[occurrence.status];
    if (!status || (occurrence.reportHome === 'failures' && status === 'succeeded')) return true;
    if (!deliversTo(await unlessUnreadable(store.readMeta(parentId)))) return true;
    if (alreadyReported(await store.readMessages(parentId), id)) return true;
    if ((await busy(store, parentId)) || isThreadHeld(parentId)) return false;
    const task = await tasks.find(occurrence.taskId);
    const personas = await orchestrator.personas();
    const agentName = personas.find((persona) => persona.id === task?.agent)?.name ?? 'The agent';
    const outcome = { threadId: id, runId: '', agentName, title: task?.name ?? 'Task', status, finalText: '' };
    const message = reportMessage({ ...outcome, errorMessage: occurrence.note, touchedPages: [] }, nowOf(this.#state));
    await withThreadLock(parentId, () => store.appendMessage(parentId, { ...message, id: `report-${id}` }));
    this.#told(parentId);
    return true;
  }
}

const STATUS: Partial<Record<Occurrence['status'], AgentRunStatus>> = {
  done: 'succeeded',
  failed: 'failed',
  cancelled: 'cancelled',
};

/** Without a run of the task's own agent there is no conversation that could report. */
const endedSilently = (occurrence: Occurrence): boolean =>
  occurrence.parentThreadId !== undefined &&
  !isLive(occurrence) &&
  !occurrence.steps.some(({ subtaskId, gate, runIds }) => subtaskId === undefined && !gate && runIds.length > 0);

/** A conversation that runs in the cloud is told there. */
const deliversTo = (parent: ThreadMeta | null | undefined): boolean => Boolean(parent) && parent?.runsOn !== 'cloud';
