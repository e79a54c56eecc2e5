import { randomId } from '../../util/random-id.ts';
import { openRecord, record, z } from '../../util/schema.ts';
import { FiredEvent } from './events.ts';
import { TaskId } from './tasks.ts';
import { ReportHome } from '../threads/threads.ts';
import { Actor } from '../vocabulary.ts';

export const newOccurrenceId = (): string => randomId('occ_');

export const StepState = z.enum(['pending', 'running', 'review', 'awaiting-person', 'question', 'done', 'failed']);
export type StepState = z.infer<typeof StepState>;

/** One piece of an occurrence, carried out by an agent's run or by the person. */
export const Step = record({
  /** Absent for the task's own step and for a gate. */
  subtaskId: TaskId.optional(),
  /** Has no run and only waits for the person's verdict. */
  gate: z.literal(true).optional(),
  state: StepState,
  /** Oldest first. */
  runIds: z.array(z.string()).default([]),
  tickedBy: Actor.optional(),
});
export type Step = z.infer<typeof Step>;

export const OccurrenceStatus = z.enum(['running', 'waiting', 'done', 'failed', 'cancelled', 'skipped']);
export type OccurrenceStatus = z.infer<typeof OccurrenceStatus>;

/** One run of a task through its steps. */
export const Occurrence = openRecord({
  id: z.string(),
  taskId: TaskId,
  trigger: z.enum(['manual', 'at', 'cron', 'agent', 'event']),
  status: OccurrenceStatus,
  startedAt: z.string(),
  endedAt: z.string().optional(),
  /** One sentence on how it ended. */
  note: z.string().optional(),
  steps: z.array(Step),
  /** For a task that was handed out. Kept here, since a restart may come before the first step has a thread. */
  parentThreadId: z.string().optional(),
  parentRunId: z.string().optional(),
  spawnDepth: z.int().min(0).optional(),
  ancestorIds: z.array(z.string()).optional(),
  modelRef: z.string().optional(),
  reportHome: ReportHome.optional(),
  /** The events that started it, which the run's prompt names. */
  events: z.array(FiredEvent).optional(),
});
export type Occurrence = z.infer<typeof Occurrence>;
