import type { TurnProject } from '@corvelane/agents';
import type { AgentRun, FollowUp, Persona, Task, ThreadMeta } from '@corvelane/protocol';

/** A project's judgement of a thread's run: still to come, or its one line. */
export type ProjectReview = { pending: true } | { pending: false; line: string | null };

/** What the scheduler asks of the projects, which are built on it and attached to it later. */
export interface ScheduledProjects {
  /** At each tick: listens to what the records say by now. */
  sweep(): Promise<void>;
  /** A coordinator's own alarm clock. "busy" keeps it for the next tick, anything else is its end. */
  followUp(followUp: FollowUp): Promise<'delivered' | 'busy' | 'dropped'>;
  /** What a task that is a thread of a project gives to its runs; null when the project takes no work. */
  paramsForTask(task: Task, persona: Persona, personas: readonly Persona[]): Promise<TurnProject | null>;
  /** Asked before a thread's report goes to its coordinator. */
  reviewOf(child: ThreadMeta, last: AgentRun): Promise<ProjectReview>;
  /**
   * Whether a message from elsewhere may give a conversation of a project a turn: not while the project is paused, nor
   * when its cap is spent or it was woken too often since the person spoke. The message goes in either way, and a later
   * sweep gives the turn once this answers yes.
   */
  mayWake(conversation: ThreadMeta): Promise<boolean>;
  /**
   * The projects for which nothing new begins, such as those that are paused. The times of their tasks pass by as for a
   * task that is switched off.
   */
  paused(): Promise<ReadonlySet<string>>;
}
