import type { AgentRun, RoutineStatus, TaskStatus } from '@corvelane/protocol';
import { cronFiresBetween } from '../../../app/schedules/schedule-times.ts';
import { chatTitle } from '../../../ui/format/chat-title.ts';
import { type Period, startOfDay } from './calendar-period.ts';

/** Something that will run by itself, or has run. */
export interface CalendarEntry {
  time: number;
  kind: 'routine' | 'task' | 'run';
  /** Of the agent, the task or the run. */
  id: string;
  label: string;
  agent: string;
}

interface Work {
  routines: readonly RoutineStatus[];
  tasks: readonly TaskStatus[];
  runs: readonly AgentRun[];
  threadTitles: ReadonlyMap<string, string>;
  agentName: (id: string) => string;
}

/** In the order of their time. What was due before now shows as the run that came of it. */
export function calendarEntries(work: Work, { start, end }: Period, now: number): CalendarEntry[] {
  const { agentName } = work;
  const from = Math.max(start, now);
  const timesOf = (cron: string): number[] => (from < end ? cronFiresBetween(cron, from, end) : []);
  const onceAt = (at: string): number[] => [Date.parse(at)].filter((time) => time >= from && time < end);

  const routines = work.routines.flatMap(({ agentId: id, schedule, enabled }) =>
    (enabled && schedule ? timesOf(schedule) : []).map((time): CalendarEntry => {
      const agent = agentName(id);
      return { time, kind: 'routine', id, label: agent, agent };
    }),
  );
  const tasks = work.tasks
    .filter(({ enabled, status }) => enabled && !status)
    .flatMap(({ id, name, agent, schedule, at }) =>
      (at ? onceAt(at) : schedule ? timesOf(schedule) : []).map((time): CalendarEntry => ({
        time,
        kind: 'task',
        id,
        label: name,
        agent: agent ? agentName(agent) : 'No agent',
      })),
    );
  const runs = work.runs
    .map(({ id, title, threadId, agentId, startedAt }): CalendarEntry => {
      const label = chatTitle(title || work.threadTitles.get(threadId));
      return { time: Date.parse(startedAt), kind: 'run', id, label, agent: agentName(agentId) };
    })
    .filter(({ time }) => time >= start && time < end);
  return [...routines, ...tasks, ...runs].toSorted((a, b) => a.time - b.time);
}

export function entriesByDay(entries: readonly CalendarEntry[]): ReadonlyMap<number, readonly CalendarEntry[]> {
  return Map.groupBy(entries, ({ time }) => startOfDay(time));
}

/** The half hours of one day that have entries, counted from midnight. */
export function halfHours(
  entries: readonly CalendarEntry[] = [],
  most: number,
): { slot: number; shown: CalendarEntry[]; extra: number }[] {
  const slotOf = ({ time }: CalendarEntry): number => {
    const date = new Date(time);
    return date.getHours() * 2 + Math.floor(date.getMinutes() / 30);
  };
  return Array.from(Map.groupBy(entries, slotOf), ([slot, all]) => ({
    slot,
    shown: all.slice(0, most),
    extra: Math.max(0, all.length - most),
  }));
}
