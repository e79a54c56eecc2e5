import type { AgentRun, Registration, RoutineStatus, TaskStatus } from '@corvelane/protocol';
import { type ProjectThreadState, threadStateOf } from '@corvelane/protocol/model/work/projects';
import { type Scheduled, scheduleSentence } from '../app/schedules/schedule-sentence.ts';
import { sameDay, scheduledSlotOf } from '../app/schedules/schedule-times.ts';
import { nextDueAt } from '../parts/work/cloud-work.ts';
import { latestRunPerThread, newestFirst } from '../parts/work/latest-runs.ts';

export interface TodayRow {
  key: string;
  kind: 'routine' | 'task';
  id: string;
  at: string;
  name: string;
  detail: string;
  outcome: ProjectThreadState | null;
}

interface DayState {
  routines: readonly RoutineStatus[];
  tasks: readonly TaskStatus[];
  runs: readonly AgentRun[];
  /** Conversations with a question or a hand-off that waits. */
  waitingThreads: ReadonlySet<string>;
  registrationOf: (subjectId: string) => Registration | null;
  agentName: (id: string) => string;
  now: number;
}

/** What schedules do today, and how it went. */
export function today(state: DayState): TodayRow[] {
  const { routines, tasks, agentName } = state;
  const rows = [
    ...routines.flatMap((routine): TodayRow[] => {
      const { agentId: id, schedule } = routine;
      const at = timeToday(id, routine, state);
      const isOwn = (run: AgentRun): boolean => run.agentId === id && run.trigger === 'routine';
      if (at === null) return [];
      const detail = detailOf(at, routine, scheduleSentence({ schedule }));
      return [
        {
          key: `routine:${id}`,
          kind: 'routine',
          id,
          at,
          name: agentName(id),
          detail,
          outcome: outcomeAt(isOwn, at, state),
        },
      ];
    }),
    ...tasks.flatMap((task): TodayRow[] => {
      const { id, name, agent } = task;
      const at = timeToday(id, task, state);
      if (at === null) return [];
      const detail = detailOf(at, task, ...(agent ? [agentName(agent)] : []), scheduleSentence(task));
      return [
        {
          key: `task:${id}`,
          kind: 'task',
          id,
          at,
          name,
          detail,
          outcome: outcomeAt((run) => run.taskId === id, at, state),
        },
      ];
    }),
  ];
  return rows.toSorted((a, b) => Date.parse(a.at) - Date.parse(b.at));
}

type Due = Pick<Scheduled, 'schedule' | 'at'> & Pick<TaskStatus, 'nextDueAt' | 'lastFiredAt' | 'missedAt'>;

const detailOf = (at: string, { missedAt }: Due, ...parts: string[]): string =>
  [...(at === missedAt ? ['Missed'] : []), ...parts].join(' · ');

/** When it is due today, or else was, also while this computer slept. */
function timeToday(id: string, due: Due, { registrationOf, now }: DayState): string | null {
  const next = nextDueAt(registrationOf(id), due.nextDueAt);
  if (next !== null && sameDay(Date.parse(next), now)) return next;
  const missed = due.missedAt && sameDay(Date.parse(due.missedAt), now) ? due.missedAt : null;
  return scheduledSlotOf(due.lastFiredAt, due, now) ?? missed;
}

function outcomeAt(
  isOwn: (run: AgentRun) => boolean,
  at: string,
  { runs, waitingThreads, now }: Pick<DayState, 'runs' | 'waitingThreads' | 'now'>,
): ProjectThreadState | null {
  const due = Date.parse(at);
  if (due > now) return null;
  const [last] = newestFirst(
    runs.filter((run) => isOwn(run) && Date.parse(run.startedAt) >= due),
    ({ startedAt }) => Date.parse(startedAt),
  );
  return last ? stateOfRun(last, latestRunPerThread(runs), waitingThreads) : null;
}

/** Only the newest run of a conversation can be what it waits on. */
export const stateOfRun = (
  run: AgentRun,
  latest: ReadonlyMap<string, AgentRun>,
  waitingThreads: ReadonlySet<string>,
): ProjectThreadState =>
  threadStateOf(run.status, waitingThreads.has(run.threadId) && latest.get(run.threadId)?.id === run.id);
