import { randomId } from '../../util/random-id.ts';
import { record, strictRecord, z } from '../../util/schema.ts';
import { EventSubscription } from './events.ts';

export const TaskId = z.string().regex(/^tsk_[a-z0-9]+$/, 'id must look like tsk_<random>');
export type TaskId = z.infer<typeof TaskId>;

export const newTaskId = (): TaskId => randomId('tsk_');

/** The fields of a task page's frontmatter. */
export const TaskFields = record({
  id: TaskId,
  /** The agent that does it; without one, the person ticks the task off. */
  agent: z.string().optional(),
  /** A five-field cron expression on which it repeats. */
  schedule: z.string().optional(),
  /** When it runs once. */
  at: z.string().optional(),
  /** It does not start before this date or time, and not after `until`, which as a date counts to its end. */
  runAfter: z.string().optional(),
  until: z.string().optional(),
  /** Local dates, as YYYY-MM-DD, on which a due run is skipped. */
  exceptions: z.array(z.string()).default([]),
  on: z.array(EventSubscription).optional(),
  /** The occurrence waits for the person's verdict after the agent's run. */
  requireReview: z.boolean().default(false),
  parent: TaskId.optional(),
  /** This list alone decides which tasks are subtasks, and their order. */
  subtasks: z.array(TaskId).default([]),
  attachments: z.array(z.string()).default([]),
  /** The final state of a task that does not repeat. */
  status: z.enum(['done', 'cancelled']).optional(),
  statusAt: z.string().optional(),
  /** For a task that an agent handed out: the conversation to report to, and what its run carries on. */
  reportTo: z.string().optional(),
  reportRun: z.string().optional(),
  reportDepth: z.int().min(0).optional(),
  reportAncestors: z.array(z.string()).optional(),
  reportModel: z.string().optional(),
  sources: z.array(z.string()).optional(),
  /** The project that this task is a thread of. */
  projectId: z.string().optional(),
  /** Its run reads and reports, and changes nothing. */
  readOnly: z.boolean().optional(),
  /** The cloud runs this task, so no device does. */
  cloud: z.boolean().optional(),
});
export type TaskFields = z.infer<typeof TaskFields>;

/** The message of the rule that every task keeps. */
export const ONE_WHEN = 'a task has either a schedule or an at, never both';
const hasOneWhen = (task: Pick<TaskFields, 'schedule' | 'at'>): boolean =>
  task.schedule === undefined || task.at === undefined;

export const TaskFrontmatter = TaskFields.refine(hasOneWhen, ONE_WHEN);
export type TaskFrontmatter = z.infer<typeof TaskFrontmatter>;

/** What a template may say of a task; everything else is about its runs in one workspace. */
const definition = { agent: true, schedule: true, at: true, on: true, requireReview: true } as const;
export const RUN_FIELDS: readonly string[] = Object.keys(TaskFields.shape).filter(
  (field) => field !== 'id' && !Object.hasOwn(definition, field),
);

/** The frontmatter of a task in a template. */
export const TaskDefinition = z.preprocess(
  (value, context) => {
    const refused = RUN_FIELDS.filter((field) => typeof value === 'object' && value && Object.hasOwn(value, field));
    if (refused.length) context.addIssue(`uses a task field a template cannot carry: ${refused.join(', ')}`);
    return value;
  },
  TaskFields.pick(definition).refine(hasOneWhen, ONE_WHEN),
);
export type TaskDefinition = z.infer<typeof TaskDefinition>;

export const Task = TaskFields.extend({
  name: z.string(),
  prompt: z.string(),
  path: z.string(),
  /** This device's own switch, which never stands on the page. */
  enabled: z.boolean(),
  /** Why this device's scheduler switched it off. */
  disabledReason: z.string().optional(),
});
export type Task = z.infer<typeof Task>;

/** Which device runs a task or a routine. */
export const RunsWhere = z.discriminatedUnion('kind', [
  /** `takenFrom`: a device it was taken from without the server, which has still to confirm that. */
  strictRecord({ kind: z.literal('this_device'), takenFrom: z.string().optional() }),
  strictRecord({
    kind: z.literal('other_device'),
    deviceName: z.string(),
    /** Present when it is another person's device. */
    personName: z.string().optional(),
    /** Switched off here, which the server has still to hear. */
    offUnsent: z.literal(true).optional(),
  }),
  strictRecord({ kind: z.literal('nowhere') }),
]);
export type RunsWhere = z.infer<typeof RunsWhere>;

/** A task as the scheduler sees it. */
export const TaskStatus = Task.extend({
  lastFiredAt: z.string().nullable(),
  nextDueAt: z.string().nullable(),
  /** A scheduled time that passed while this device was closed or asleep. */
  missedAt: z.string().nullable(),
  /** Absent where no server has a say, and for a task that the cloud runs. */
  runsWhere: RunsWhere.optional(),
});
export type TaskStatus = z.infer<typeof TaskStatus>;

export function isRecurringTask(task: Pick<TaskFields, 'schedule' | 'on'>): boolean {
  return Boolean(task.schedule || task.on?.length);
}

type ChainPart = Pick<TaskFields, 'id' | 'parent' | 'subtasks'>;

/** The subtasks of a task in their order. A listed one that has no page is passed over. */
export function orderedSubtasks<Part extends ChainPart>(
  { subtasks }: Pick<TaskFields, 'subtasks'>,
  all: readonly Part[],
) {
  const byId = new Map(all.map((task) => [task.id, task]));
  return subtasks.flatMap((id) => byId.get(id) ?? []);
}

/** Subtasks that no task names any more. */
export function orphanSubtasks<Part extends ChainPart>(tasks: readonly Part[]): Part[] {
  const named = new Set(tasks.flatMap(({ subtasks }) => subtasks));
  return tasks.filter(({ id, parent }) => parent && !named.has(id));
}
