import { strictRecord, z } from '../../util/schema.ts';

/** When one scheduled job last ran. Times are ISO-8601 instants. */
export const JobState = strictRecord({
  /** The next cron time is computed from here. */
  cronAnchor: z.string().optional(),
  lastFiredAt: z.string().optional(),
  /** A scheduled time that passed while this device was closed or asleep. */
  missedAt: z.string().optional(),
});
export type JobState = z.infer<typeof JobState>;

/** "jobs-state.json". A job's key is its task's page path, or "routine:" and the agent's id. */
export const JobsStateFileV3 = strictRecord({
  formatVersion: z.literal(3),
  jobs: z.record(z.string().min(1), JobState).default({}),
});
export type JobsStateFileV3 = z.infer<typeof JobsStateFileV3>;

export const JobsStateFile = JobsStateFileV3;
export type JobsStateFile = JobsStateFileV3;

export function emptyJobsState(): JobsStateFile {
  return { formatVersion: 3, jobs: {} };
}
