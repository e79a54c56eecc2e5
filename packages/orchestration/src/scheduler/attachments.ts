import type { FiredEvent } from '@corvelane/protocol';
import type { EventMatcher } from '../event-matcher.ts';
import type { ProjectRunRequest, StartedProjectRun } from '../project-run.ts';
import type { ScheduledProjects } from './projects.ts';

/** What the scheduler lends to the projects. */
export interface SchedulerForProjects {
  /**
   * The one matcher of the workspace. A project registers as "project:<id>", with its coordinator's conversation as the
   * owner's `threadId`: its turns then know what led to them, and projects cannot wake each other for ever.
   */
  readonly eventMatcher: EventMatcher;
  attachProjects(projects: ScheduledProjects): void;
  startProjectRun(request: ProjectRunRequest): Promise<StartedProjectRun>;
  /**
   * Lets a conversation's agent read what it was told: now, which is answered once its turn has begun, or as soon as it
   * may have one.
   */
  wake(threadId: string): Promise<void>;
  /** Tells all listeners of something that came of a conversation, such as that its project is finished. */
  raise(event: FiredEvent, threadId: string): void;
}
