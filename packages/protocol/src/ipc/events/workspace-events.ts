import { Checkpoint } from '../../model/pages/checkpoints.ts';
import { FiredEvent } from '../../model/work/events.ts';
import { z } from '../../util/schema.ts';
import { event } from './event.ts';

const checkpoint = { checkpoint: Checkpoint };
const count = z.int().min(0);

export const workspaceEvents = [
  /** Files came, went or moved; without paths, anything may have. */
  event('tree.changed', { paths: z.array(z.string()).optional() }),
  /** Whoever shows something at a path or below it shows it at the new one. Told before links are repaired. */
  event('path.moved', { from: z.string(), to: z.string() }),
  /** The workspace's folder went, was emptied at one stroke, or is back. While it is not there nothing is written. */
  event('workspace.folder', { there: z.boolean(), emptied: z.boolean().optional() }),
  /** The text of an existing page changed. */
  event('page.changed', { path: z.string(), origin: z.enum(['local', 'remote', 'external']) }),
  /** What happened and who caused it, for the scheduler. Never sent to a window. */
  event('workspace.event', { event: FiredEvent }),
  event('checkpoint.created', checkpoint),
  event('checkpoint.updated', checkpoint),
  /** A change that the person rejected here was applied on another of their devices, and so here too. */
  event('checkpoint.overruled', checkpoint),
  /** The room of one canvas channel; only the window that holds the channel is told. */
  event('canvas.status', {
    id: z.string(),
    ready: z.boolean(),
    /** This editor's id in the room, while it is ready. */
    clientId: z.string().nullable(),
    clients: z.array(z.string()),
  }),
  event('import.progress', { done: z.number(), total: z.number(), path: z.string() }),
  /** A cancelled run finishes below its total, so only `finished` says that it is over. */
  event('search.indexing', { done: count, total: count, failed: count, finished: z.boolean() }),
  /** The person read a page that an agent wrote. */
  event('read.marked', { resourceId: z.string(), at: z.string() }),
  /** The cloud workspace's settings were written into the folder's. */
  event('settings.changed', {}),
  event('domain.approved', { domain: z.string() }),
] as const;
