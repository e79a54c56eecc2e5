/*
 * Builds the scheduler's state in two steps: first the fields that stand alone, then the two
 * helpers that are given the whole state. One Causes is shared by the state and its event matcher,
 * so both work on the same record of causes.
 */
import { Repeated } from '../background.ts';
import { Causes } from '../causes.ts';
import { EventMatcher } from '../event-matcher.ts';
import { TaskList } from '../tasks/task-list.ts';
import { followDefinitions } from './starting/definitions.ts';
import type { SchedulerServices, SchedulerState } from './state.ts';
import { OccurrenceRuns } from './steps/occurrence-runs.ts';
import { ReportSweeper } from './telling/report-sweeper.ts';

export function newState(services: SchedulerServices): SchedulerState {
  const { clock, orchestrator, switches } = services;
  const causes = new Causes(clock);
  // The Omit lets the compiler still demand every field but the two added below.
  const state: Omit<SchedulerState, 'reports' | 'definitions'> = {
    ...services,
    tasks: new TaskList(orchestrator.client, switches),
    causes,
    matcher: new EventMatcher(clock, causes),
    runs: new OccurrenceRuns(orchestrator.store),
    known: null,
    projects: null,
    followUps: null,
    watchingSince: clock.now(),
    stopped: true,
    takenOver: new Map(),
    asking: new Set(),
    firing: new Set(),
    forms: new Map(),
    subscribed: new Set(),
    advancing: new Map(),
    changing: new Set(),
    retried: new Set(),
    resting: new Set(),
    startingAfresh: new Set(),
    held: new Map(),
    eventRuns: new Set(),
    waking: new Set(),
  };
  // Object.assign fills this same object and returns it, so the helpers hold the state that
  // callers get; a spread would leave them with a separate one.
  const whole = state as SchedulerState;
  return Object.assign(whole, {
    definitions: new Repeated(() => followDefinitions(whole)),
    reports: new ReportSweeper(whole),
  });
}
