import { record, z } from '../../util/schema.ts';
import { RunsWhere } from './tasks.ts';

/** An agent's routine as this device's scheduler sees it. */
export const RoutineStatus = record({
  agentId: z.string(),
  name: z.string(),
  /** Absent for a routine that only events start. */
  schedule: z.string().optional(),
  /** Switched on on this device. */
  on: z.boolean(),
  /** Switched on, and its agent is active, so that it fires. */
  enabled: z.boolean(),
  lastFiredAt: z.string().nullable(),
  nextDueAt: z.string().nullable(),
  /** A scheduled time that passed while this device was closed or asleep. */
  missedAt: z.string().nullable(),
  runsWhere: RunsWhere.optional(),
});
export type RoutineStatus = z.infer<typeof RoutineStatus>;
