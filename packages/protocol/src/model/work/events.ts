import { record, z } from '../../util/schema.ts';
import { Actor } from '../vocabulary.ts';

export const PAGE_EVENT_KINDS = ['page.created', 'page.changed', 'page.moved', 'page.deleted'] as const;
type PageEventKind = (typeof PAGE_EVENT_KINDS)[number];

/** What can happen in a workspace and start unattended work. */
export const EventKind = z.enum([
  ...PAGE_EVENT_KINDS,
  'proposal.applied',
  'proposal.rejected',
  'task.finished',
  'project.finished',
  'run.failed',
]);
export type EventKind = z.infer<typeof EventKind>;

export function isPageEvent(kind: EventKind): kind is PageEventKind {
  return (PAGE_EVENT_KINDS as readonly EventKind[]).includes(kind);
}

/** A trigger that a routine, a task or a project holds. `in` and `tag` count for page events only. */
export const EventSubscription = record({
  event: EventKind,
  /** A content folder that the page must be or lie in. */
  in: z.string().optional(),
  /** A tag that the page must carry. */
  tag: z.string().optional(),
});
export type EventSubscription = z.infer<typeof EventSubscription>;

export const FiredEvent = record({
  event: EventKind,
  at: z.string(),
  /** For a move, the destination. */
  path: z.string().optional(),
  /** Who caused it, when that is known. */
  actor: Actor.optional(),
  /** One sentence, for events other than those of pages. */
  detail: z.string().optional(),
  /** The tags that a deleted page had. */
  tags: z.array(z.string()).optional(),
  /** The work that ended was itself started by an event, so its end must not wake the same agent again. */
  fromEventRun: z.boolean().optional(),
});
export type FiredEvent = z.infer<typeof FiredEvent>;
