import { strictRecord, z } from '../../util/schema.ts';

/** An agent's request to be woken once, later, in the same conversation. */
export const FollowUp = strictRecord({
  id: z.string().min(1),
  threadId: z.string().min(1),
  /** Set by a project's coordinator: the follow-up wakes the project. */
  projectId: z.string().optional(),
  dueAt: z.string(),
  /** What the agent wrote to itself. */
  note: z.string(),
  createdAt: z.string(),
});
export type FollowUp = z.infer<typeof FollowUp>;

/** "follow-ups.json": those still pending. */
export const FollowUpsFile = strictRecord({
  formatVersion: z.literal(1),
  followUps: z.array(FollowUp).default([]),
});
export type FollowUpsFile = z.infer<typeof FollowUpsFile>;

export function emptyFollowUps(): FollowUpsFile {
  return { formatVersion: 1, followUps: [] };
}
