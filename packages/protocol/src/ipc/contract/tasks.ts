import { EventSubscription } from '../../model/work/events.ts';
import { HoldOutcome } from '../../model/work/holds.ts';
import { Occurrence } from '../../model/work/occurrences.ts';
import { Task, TaskStatus } from '../../model/work/tasks.ts';
import { Actor } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { MaybeFailedPages, occurrenceId, TaskAttachmentFields } from '../shared-fields.ts';
import { byId, Filled, Nothing, Texts } from './fields.ts';
import { ranOn } from './routines.ts';

const described = {
  name: Filled,
  agent: z.string().optional(),
  prompt: z.string(),
  requireReview: z.boolean().default(false),
};
const work = { ...described, ...TaskAttachmentFields };
const times = { schedule: z.string().optional(), at: z.string().optional() };
const subtaskId = z.string().optional();
const events = z.array(EventSubscription);
const tasks = z.array(Task);
const occurrence = record({ occurrenceId });

const known = { ...described, attachments: Texts };
/** A task as a form knew it before the person changed anything. */
const KnownTask = record({
  ...known,
  ...times,
  on: events,
  subtasks: z.array(record({ id: subtaskId, ...known })),
});

export const taskMethods = {
  /** Orphans are subtasks that no task lists any more; broken pages are no tasks, each for a reason of one sentence. */
  'task.list': method(
    Nothing,
    record({
      tasks: z.array(TaskStatus),
      orphans: tasks.default([]),
      broken: z.array(record({ path: z.string(), name: z.string(), problem: z.string() })).default([]),
    }),
  ),
  'task.get': method(byId, record({ task: Task, subtasks: tasks })),
  'task.create': method(
    record({
      ...work,
      ...times,
      on: events.default([]),
      subtasks: z.array(record(work)).default([]),
      fireNow: z.boolean().default(false),
      template: z.boolean().default(false),
      actor: Actor.optional(),
    }),
    record({ path: z.string(), id: z.string(), runId: z.string().optional() }),
  ),
  /**
   * Replaces the whole task, or what differs from what the form `began` with: the rest stays as others have it by now.
   * Subtasks keep their page by their id.
   */
  'task.update': method(
    record({
      id: z.string(),
      ...work,
      ...times,
      // Without a default, so that a caller that forgets it is refused instead of clearing every event.
      on: events,
      subtasks: z.array(record({ id: subtaskId, ...work })).default([]),
      began: KnownTask.optional(),
    }),
    record(MaybeFailedPages),
  ),
  'task.delete': method(byId, Nothing),
  'task.setEnabled': method(record({ id: z.string(), enabled: z.boolean() }), HoldOutcome),
  'task.markDone': method(byId, Nothing),
  'task.runNow': method(byId, ranOn({ occurrenceId: z.string() })),
  'task.verdict': method(
    record({
      occurrenceId,
      verdict: z.enum(['approve', 'changes', 'stop']),
      note: z.string().trim().default(''),
    }).refine(({ verdict, note }) => verdict !== 'changes' || note !== '', {
      path: ['note'],
      message: 'requesting changes needs a note',
    }),
    Nothing,
  ),
  'task.tickManual': method(occurrence, Nothing),
  'task.retry': method(occurrence, Nothing),
  'task.cancel': method(occurrence, Nothing),
  'task.saveAsTemplate': method(byId, record({ path: z.string() })),
  'task.listTemplates': method(Nothing, record({ templates: tasks })),
  /** `elsewhere` names the device of each listed occurrence that another one ran. */
  'occurrence.list': method(
    record({ taskId: z.string().optional(), limit: z.number().optional() }),
    record({
      occurrences: z.array(Occurrence),
      elsewhere: z.array(record({ occurrenceId: z.string(), deviceName: z.string() })),
    }),
  ),
};
