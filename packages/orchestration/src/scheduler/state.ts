import type { Orchestrator, StartedTurn } from '@corvelane/agents/orchestrator/orchestrator';
import type { EngineEvent } from '@corvelane/protocol';
import type { Emitter } from '@corvelane/storage';
import type { Repeated } from '../background.ts';
import type { BroughtConversations } from '../brought/conversations.ts';
import type { Causes } from '../causes.ts';
import type { Clock } from '../clock.ts';
import type { EventMatcher, TagsOf } from '../event-matcher.ts';
import type { FileFollowUps } from '../follow-ups.ts';
import type { FileJobsState } from '../job-times.ts';
import type { FileOccurrenceStore } from '../occurrences/store.ts';
import type { HeldSwitches } from '../switches/held-switches.ts';
import type { TaskList } from '../tasks/task-list.ts';
import type { ScheduledProjects } from './projects.ts';
import type { Definitions } from './starting/definitions.ts';
import type { OccurrenceRuns } from './steps/occurrence-runs.ts';
import type { ReportSweeper } from './telling/report-sweeper.ts';

/** What scheduled work stands on. */
export interface SchedulerServices {
  readonly clock: Clock;
  readonly events: Emitter<EngineEvent>;
  readonly tagsOf: TagsOf;
  readonly orchestrator: Orchestrator;
  readonly occurrences: FileOccurrenceStore;
  readonly jobs: FileJobsState;
  readonly switches: HeldSwitches;
  readonly brought: BroughtConversations;
  /** When a task last began in the cloud or on another device since its due time; not known while nobody can be asked. */
  readonly startedElsewhere?: (taskId: string, due: string) => Promise<string | undefined>;
}

/** The follow-ups that come due, and how their conversations go on. */
export interface FollowUpDelivery {
  readonly timers: Pick<FileFollowUps, 'due' | 'remove'>;
  /** For conversations that go on elsewhere; absent, or answering null, this device takes the turn. */
  readonly continueElsewhere?: (threadId: string) => Promise<StartedTurn | null>;
}

/** What a task or a routine looked like, to notice what lets it fire anew. */
export interface Form {
  readonly key: string;
  readonly schedule: string | undefined;
  readonly at: string | undefined;
  /** Whether its times count on this device. */
  readonly fires: boolean;
}

/** Everything that the scheduler knows beside what is on the disk. The functions beside this file work on it. */
export interface SchedulerState extends SchedulerServices {
  readonly tasks: TaskList;
  /** What tasks and agents say by now. One look at a time, or an older one would undo what a newer found. */
  readonly definitions: Repeated<Definitions>;
  known: Definitions | null;
  readonly causes: Causes;
  readonly matcher: EventMatcher;
  readonly runs: OccurrenceRuns;
  readonly reports: ReportSweeper;
  projects: ScheduledProjects | null;
  followUps: FollowUpDelivery | null;

  /** A due time before this passed while the application was closed. */
  watchingSince: number;
  stopped: boolean;
  /** When this device took work over from another, by the ids of tasks and the keys of routines. */
  readonly takenOver: Map<string, number>;
  /** Job keys whose due time is being looked into, and those that begin. */
  readonly asking: Set<string>;
  readonly firing: Set<string>;
  /** By the ids of tasks and the keys of routines, as last seen. */
  readonly forms: Map<string, Form>;
  /** The matcher's keys of tasks and routines. */
  subscribed: ReadonlySet<string>;

  /** Occurrences that somebody moves on, and whether they are to look once more after that. */
  readonly advancing: Map<string, { again: boolean }>;
  /** Occurrences whose step is being done over; nobody else judges them meanwhile. */
  readonly changing: Set<string>;
  /** Steps that were tried again by themselves, and those of them that still wait for it. */
  readonly retried: Set<string>;
  readonly resting: Set<string>;
  /** Occurrences whose failed step begins anew in a fresh conversation. */
  readonly startingAfresh: Set<string>;
  /** The matcher's keys that occurrences hold until they end. */
  readonly held: Map<string, string>;
  /** Runs that an event started; what a task's run is triggered by does not say. */
  readonly eventRuns: Set<string>;
  /** Conversations that are about to get a turn to read what others told them. */
  readonly waking: Set<string>;
}

export const taskKey = (taskId: string): string => `task:${taskId}`;
export const nowOf = ({ clock }: Pick<SchedulerState, 'clock'>): string => new Date(clock.now()).toISOString();
export const pausedProjects = async ({ projects }: SchedulerState): Promise<ReadonlySet<string>> =>
  (await projects?.paused()) ?? new Set();
