import { z } from '../../util/schema.ts';
import { event } from './event.ts';

// Occurrences, switches and project records are no pages, so those who watch pages do not see them change.
export const workEvents = [
  event('occurrence.updated', { occurrenceId: z.string() }),
  /** The cloud's occurrences were fetched again. */
  event('occurrences.changed', {}),
  event('project.updated', { projectId: z.string() }),
  /** The routine and task switches of this device. */
  event('switches.changed', {}),
  /** The server refused for good a switch that nobody was waiting on. */
  event('hold.refused', { code: z.string(), message: z.string() }),
  /** A switch made without the server lost to a newer one made elsewhere. */
  event('hold.overtaken', {}),
  event('registrations.changed', {}),
] as const;
