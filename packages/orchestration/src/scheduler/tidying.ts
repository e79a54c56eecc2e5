// Files that only ever grow would make every start slower. What nobody can see or use any more goes.
import type { Occurrence, Task } from '@corvelane/protocol';
import { isTaskPath } from '@corvelane/protocol';
import { OCCURRENCE_HISTORY_CAP, OCCURRENCE_LANES_WINDOW_MS } from '@corvelane/protocol/model/cloud/shared-occurrences';
import { isLive } from '../occurrences/store.ts';
import type { SchedulerState } from './state.ts';

/** Once at the start, when nothing is under way yet. */
export async function tidy(state: SchedulerState): Promise<void> {
  const { tasks, occurrences, clock } = state;
  const byTask = Map.groupBy(await occurrences.list(), ({ taskId }) => taskId);
  for (const ofTask of byTask.values()) {
    for (const { id } of outdated(ofTask, clock.now())) await occurrences.remove(id);
  }
  // A page that cannot be read now may be whole again in a minute, and its times and switch must still be there.
  if ((await tasks.broken()).length > 0) return;
  const all = await tasks.all();
  await forgetWithoutPage(state, all);
  await showUnbegun(state, all, byTask);
}

async function forgetWithoutPage({ jobs, switches }: SchedulerState, all: readonly Task[]): Promise<void> {
  const paths = new Set(all.map(({ path }) => path));
  await jobs.forget(...jobs.keys().filter((key) => isTaskPath(key) && !paths.has(key)));
  const open = new Set(all.filter(({ status }) => !status).map(({ id }) => id));
  await switches.forgetTasks((id) => !open.has(id));
}

/** Handed on to begin at once, but the application ended before. The person decides whether it still should. */
async function showUnbegun(
  { jobs, clock }: SchedulerState,
  all: readonly Task[],
  occurrences: ReadonlyMap<string, readonly Occurrence[]>,
): Promise<void> {
  const now = new Date(clock.now()).toISOString();
  for (const { id, path, reportTo, schedule, at, on, status } of all) {
    if (!reportTo || schedule || at || on?.length || status || jobs.has(path) || occurrences.has(id)) continue;
    await jobs.markMissed(path, now, now);
  }
}

/** Of a task the newest stay, those of the last day and those still going; of skips in a row the newest says it all. */
function outdated(newestFirst: readonly Occurrence[], now: number): Occurrence[] {
  const dayAgo = new Date(now - OCCURRENCE_LANES_WINDOW_MS).toISOString();
  const kept = newestFirst.filter(
    ({ status }, at) => status !== 'skipped' || newestFirst[at - 1]?.status !== 'skipped',
  );
  const stay = new Set(
    kept.filter((one, at) => at < OCCURRENCE_HISTORY_CAP || isLive(one) || (one.endedAt ?? one.startedAt) > dayAgo),
  );
  return newestFirst.filter((one) => !stay.has(one));
}
