// Projects as the engine reports them to windows.
import { record, z } from '../../util/schema.ts';
import { DoneItem } from './done-items.ts';
import { Project, ProjectId, ProjectThread } from './projects.ts';
import { CostStatus } from '../vocabulary.ts';

export const ProjectState = z.enum(['paused', 'done', 'waiting', 'working', 'idle']);
export type ProjectState = z.infer<typeof ProjectState>;

const { id, name, folder, threadId, createdAt, status, monthlyCapUsd } = Project.shape;
const count = z.int().min(0);

/** One project in the list. */
export const ProjectSummary = record({
  kind: z.literal('project'),
  id,
  name,
  folder,
  threadId,
  createdAt,
  // The defaults are for stored records; a report always says.
  status: status.unwrap(),
  monthlyCapUsd: monthlyCapUsd.unwrap(),
  state: ProjectState,
  coordinatorId: z.string(),
  coordinatorName: z.string(),
  /** This month's spend. */
  spendUsd: z.number(),
  spendStatus: CostStatus,
  doneCount: count,
  itemCount: count,
  /** Threads working. */
  working: count,
  /** Everything across the project that waits for the person. */
  waitingOnYou: count,
  /** Why it does not go on by itself, in one sentence. */
  heldUp: z.string().optional(),
  /** The coordinator's conversation, then every thread. */
  threadIds: z.array(z.string()),
  lastActivityAt: z.string(),
});
export type ProjectSummary = z.infer<typeof ProjectSummary>;

/** A folder page whose project record cannot be read. */
export const BrokenProject = record({
  kind: z.literal('broken'),
  id: ProjectId.optional(),
  folder: z.string(),
  name: z.string(),
  /** One sentence on what is wrong. */
  error: z.string(),
});
export type BrokenProject = z.infer<typeof BrokenProject>;

export const ProjectListItem = z.discriminatedUnion('kind', [ProjectSummary, BrokenProject]);
export type ProjectListItem = z.infer<typeof ProjectListItem>;

export const ProjectFileGroup = z.enum(['files', 'notes', 'attachments']);
export type ProjectFileGroup = z.infer<typeof ProjectFileGroup>;

export const ProjectFile = record({
  path: z.string(),
  name: z.string(),
  group: ProjectFileGroup,
  modifiedAt: z.string().optional(),
});
export type ProjectFile = z.infer<typeof ProjectFile>;

/** A repeating task of the project. */
export const ProjectRoutine = record({
  taskId: z.string(),
  name: z.string(),
  path: z.string(),
  schedule: z.string().optional(),
});
export type ProjectRoutine = z.infer<typeof ProjectRoutine>;

export const ProjectDetail = record({
  project: Project,
  summary: ProjectSummary,
  items: z.array(DoneItem),
  threads: z.array(ProjectThread),
  files: z.array(ProjectFile),
  routines: z.array(ProjectRoutine),
  coordinatorTrusted: z.boolean(),
});
export type ProjectDetail = z.infer<typeof ProjectDetail>;
