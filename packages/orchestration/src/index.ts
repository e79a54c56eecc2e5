// What the engine process and the projects build on. Everything else is imported by its file.
export { type Clock, wallClock } from './clock.ts';
export { EventMatcher, SETTLE_MS } from './event-matcher.ts';
export { FileFollowUps } from './follow-ups.ts';
export { FileJobsState } from './job-times.ts';
export { FileOccurrenceStore } from './occurrences/store.ts';
export type { ProjectRunRequest, StartedProjectRun } from './project-run.ts';
export type { SchedulerForProjects } from './scheduler/attachments.ts';
export type { ProjectReview, ScheduledProjects } from './scheduler/projects.ts';
export { type HeldSwitches, ownSwitches, type Subject } from './switches/held-switches.ts';
export { FileSwitchedOn } from './switches/switched-on.ts';
export { createTaskPage, type NewTask } from './tasks/new-task-pages.ts';
export { parseTask, renderTaskPage } from './tasks/task-pages.ts';
