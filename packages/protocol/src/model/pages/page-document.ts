// What a page's live document holds.
import { Instant, strictRecord, z } from '../../util/schema.ts';
import { Actor } from '../vocabulary.ts';

/** The names inside a page's live document: its text, and the map that tells who wrote last. */
export const PAGE_TEXT_KEY = 'content';
export const PAGE_META_KEY = 'meta';
export const PAGE_WRITER_ENTRY = 'writer';

export const PageWriter = strictRecord({
  actor: Actor,
  /** The installation that wrote. */
  device: z.string().optional(),
  /** The writing device's own time, so that all devices judge by one instant whether a page was read since. */
  at: Instant.optional(),
});
export type PageWriter = z.infer<typeof PageWriter>;
