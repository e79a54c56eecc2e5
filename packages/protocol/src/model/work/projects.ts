import { randomId } from '../../util/random-id.ts';
import { record, z } from '../../util/schema.ts';
import { EventSubscription } from './events.ts';
import type { AgentRunStatus } from '../threads/runs.ts';
import { CostStatus, RunsOn } from '../vocabulary.ts';

export const ProjectId = z.string().regex(/^prj_[a-z0-9]+$/, 'id must look like prj_<random>');
export type ProjectId = z.infer<typeof ProjectId>;

export const newProjectId = (): ProjectId => randomId('prj_');

export const ProjectStatus = z.enum(['active', 'paused', 'done']);
export type ProjectStatus = z.infer<typeof ProjectStatus>;

export const PROJECT_DEFAULTS = { monthlyCapUsd: 25, stuckThreads: 3 } as const;

const monthlyCapUsd = z.number().positive();
const stuckThreads = z.int().positive();

/** What a project's folder page keeps of it, under the frontmatter key "project". */
export const ProjectRecord = record({
  id: ProjectId,
  /** The coordinator's conversation. */
  threadId: z.string(),
  /** Absent: the built-in assistant. */
  coordinator: z.string().optional(),
  /** Events that wake the coordinator. */
  on: z.array(EventSubscription).optional(),
  /** Once a month's runs have spent this, no new thread starts. */
  monthlyCapUsd: monthlyCapUsd.default(PROJECT_DEFAULTS.monthlyCapUsd),
  /** After this many threads in a row without progress, no new one starts until the person says what to try. */
  stuckThreads: stuckThreads.default(PROJECT_DEFAULTS.stuckThreads),
  status: ProjectStatus.default('active'),
  createdAt: z.string(),
  /** The cloud wakes this project, so no device does. */
  cloud: z.boolean().optional(),
});
export type ProjectRecord = z.infer<typeof ProjectRecord>;

export const Project = ProjectRecord.extend({
  name: z.string(),
  folder: z.string(),
  goal: z.string(),
  /** Pages that the coordinator and every thread read first. */
  context: z.array(z.string()),
});
export type Project = z.infer<typeof Project>;

/** What the person can change. */
export const ProjectSettings = record({
  goal: z.string(),
  context: z.array(z.string()),
  coordinator: z.string().optional(),
  on: z.array(EventSubscription).optional(),
  monthlyCapUsd,
  stuckThreads,
});
export type ProjectSettings = z.infer<typeof ProjectSettings>;

export const ProjectCreateInput = ProjectSettings.extend({
  name: z.string().min(1),
  /** Absent: a new folder named after the project. */
  folder: z.string().optional(),
  /** The name of the person creating it. */
  by: z.string().min(1),
  /** Where the coordinator's conversation runs; absent: on this device. */
  runsOn: RunsOn.optional(),
});
export type ProjectCreateInput = z.infer<typeof ProjectCreateInput>;

export function threadsWithoutProgress(count: number): string {
  return `${count} thread${count === 1 ? '' : 's'} in a row finished without ticking anything`;
}

export const ProjectThreadState = z.enum(['working', 'waiting', 'done', 'stopped', 'failed']);
export type ProjectThreadState = z.infer<typeof ProjectThreadState>;

/** The state of a thread by its last run, and whether it waits for the person. */
export function threadStateOf(lastRun: AgentRunStatus, waitsForPerson: boolean): ProjectThreadState {
  if (lastRun === 'running') return 'working';
  if (waitsForPerson) return 'waiting';
  if (lastRun === 'succeeded') return 'done';
  return lastRun === 'failed' ? 'failed' : 'stopped';
}

/** A piece of work handed out inside a project. */
export const ProjectThread = record({
  threadId: z.string(),
  agentId: z.string(),
  agentName: z.string(),
  title: z.string(),
  state: ProjectThreadState,
  /** The first line of its closing text. */
  result: z.string().optional(),
  /** The review's line. */
  review: z.string().optional(),
  /** Paths inside the project folder that its runs wrote. */
  files: z.array(z.string()),
  costUsd: z.number(),
  costStatus: CostStatus,
  startedAt: z.string(),
  endedAt: z.string().optional(),
});
export type ProjectThread = z.infer<typeof ProjectThread>;
