import {
  type AgentRun,
  isUnderFolder,
  type Occurrence,
  type RoutineStatus,
  type Step,
  type TaskStatus,
  TEMPLATES_DIR,
} from '@corvelane/protocol';
import { latestRunPerThread, newestFirst } from './latest-runs.ts';

// The lanes through which work passes, the same on every screen.

/** Work that ended longer ago goes to the archive. */
export const ONE_DAY_MS = 86_400_000;

export interface OccurrenceCard {
  occurrence: Occurrence;
  task: TaskStatus;
  /** The first that is not done. */
  step?: Step | undefined;
  /** Present when another device runs it. */
  ranOn?: string;
}

export type EndedEntry =
  | ({ kind: 'occurrence' } & OccurrenceCard)
  /** Over by the word of its page alone. */
  | { kind: 'terminal'; task: TaskStatus; endedAtMs: number };

export function taskLanes(tasks: readonly TaskStatus[], occurrences: readonly Occurrence[], now: number) {
  const byId = new Map(tasks.map((task) => [task.id, task]));
  const cardsIn = (...statuses: Occurrence['status'][]): OccurrenceCard[] =>
    occurrences.flatMap((occurrence) => {
      const task = statuses.includes(occurrence.status) && byId.get(occurrence.taskId);
      return task ? [{ occurrence, task, step: occurrence.steps.find(({ state }) => state !== 'done') }] : [];
    });
  const started = ({ occurrence }: OccurrenceCard): number => Date.parse(occurrence.startedAt);

  const busy = new Set(
    occurrences
      .filter(({ status }) => status === 'running' || status === 'waiting' || status === 'failed')
      .map(({ taskId }) => taskId),
  );
  const open = tasks.filter((task) => isTopTask(task) && !task.status);
  const ended = endedEntries(tasks, occurrences, cardsIn('done', 'cancelled'));
  const isRecent = (entry: EndedEntry): boolean => endOf(entry) > now - ONE_DAY_MS;
  return {
    todo: open.filter((task) => (hasNoWhen(task) || isMissedForGood(task)) && !busy.has(task.id)),
    scheduled: open.filter((task) => isScheduled(task, now, task.nextDueAt)),
    running: newestFirst(cardsIn('running'), started),
    yourTurn: newestFirst(cardsIn('waiting', 'failed'), started),
    done: ended.filter(isRecent),
    archive: ended.filter((entry) => !isRecent(entry)),
  };
}

const hasNoWhen = ({ schedule, at, on }: TaskStatus): boolean => !schedule && !at && !on?.length;

/** Its one time passed while nobody could run it, so that it waits for the person. */
const isMissedForGood = ({ at, missedAt, nextDueAt }: TaskStatus): boolean => Boolean(at && missedAt && !nextDueAt);

/** Not a subtask, and not a template. */
export const isTopTask = ({ parent, path }: TaskStatus): boolean => !parent && !isUnderFolder(TEMPLATES_DIR, path);

function endedEntries(
  tasks: readonly TaskStatus[],
  occurrences: readonly Occurrence[],
  cards: readonly OccurrenceCard[],
): EndedEntry[] {
  const ran = new Set(occurrences.map(({ taskId }) => taskId));
  const entries = [
    ...cards.map((card): EndedEntry => ({ kind: 'occurrence', ...card })),
    ...tasks
      .filter(({ id, status }) => status && !ran.has(id))
      .map((task): EndedEntry => ({ kind: 'terminal', task, endedAtMs: taskEndedAt(task, occurrences) ?? NaN })),
  ];
  return newestFirst(
    entries.filter((entry) => !Number.isNaN(endOf(entry))),
    endOf,
  );
}

const endOf = (entry: EndedEntry): number =>
  entry.kind === 'terminal' ? entry.endedAtMs : Date.parse(entry.occurrence.endedAt ?? '');

export function taskEndedAt(
  { id, statusAt }: Pick<TaskStatus, 'id' | 'statusAt'>,
  occurrences: readonly Occurrence[],
): number | null {
  const stamped = Date.parse(statusAt ?? '');
  if (!Number.isNaN(stamped)) return stamped;
  const ends = occurrences.filter(({ taskId }) => taskId === id).map(({ endedAt }) => Date.parse(endedAt ?? ''));
  const known = ends.filter((end) => !Number.isNaN(end));
  return known.length ? Math.max(...known) : null;
}

/** `nextDueAt` is undefined where nobody has worked it out. */
function isScheduled(
  { enabled, schedule, at, on }: Pick<TaskStatus, 'enabled' | 'schedule' | 'at' | 'on'>,
  now: number,
  nextDueAt?: string | null,
): boolean {
  if (enabled && !schedule && !at && on?.length) return true;
  if (nextDueAt !== undefined) return nextDueAt !== null;
  return at ? Date.parse(at) > now : Boolean(schedule && enabled);
}

export function routineRunLanes(routines: readonly RoutineStatus[], runs: readonly AgentRun[], now: number) {
  const own = runs.filter(({ taskId, trigger }) => !taskId && (trigger === 'routine' || trigger === 'event'));
  const counted = [...latestRunPerThread(own).values()];
  const endOfRun = ({ endedAt, startedAt }: AgentRun): number => Date.parse(endedAt ?? startedAt);
  const lane = (timeOf: (run: AgentRun) => number, ...statuses: AgentRun['status'][]) =>
    newestFirst(
      counted.filter(({ status }) => statuses.includes(status)),
      timeOf,
    ).map((run) => ({ run }));
  const ended = lane(endOfRun, 'succeeded', 'cancelled');
  const isRecent = ({ run }: { run: AgentRun }): boolean => endOfRun(run) > now - ONE_DAY_MS;
  return {
    scheduled: routines
      .flatMap(({ agentId, name, schedule, enabled, nextDueAt, missedAt }) =>
        enabled && nextDueAt ? [{ agentId, name, nextDueAt, missedAt, ...(schedule && { schedule }) }] : [],
      )
      .toSorted((a, b) => Date.parse(a.nextDueAt) - Date.parse(b.nextDueAt)),
    running: lane(({ startedAt }) => Date.parse(startedAt), 'running'),
    yourTurn: lane(endOfRun, 'failed', 'stopped'),
    done: ended.filter(isRecent),
    archive: ended.filter((entry) => !isRecent(entry)),
  };
}
