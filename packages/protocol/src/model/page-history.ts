// What a page's live document holds beside its text, and the versions that the cloud keeps of it.
import { Instant, strictRecord, Uuid, z } from '../util/schema.ts';
import { DOCUMENT_STATES_BATCH } from './cloud-feed.ts';
import { Actor, ResourceId } from './vocabulary.ts';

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

export const PageVersion = strictRecord({
  id: Uuid,
  version: z.int().min(1),
  before: z.string(),
  after: z.string(),
  writer: PageWriter,
  createdAt: z.string(),
});
export type PageVersion = z.infer<typeof PageVersion>;

export const PageHistory = strictRecord({ versions: z.array(PageVersion) });
export type PageHistory = z.infer<typeof PageHistory>;

/** `after` is the newest version that the device already has. */
export const PageHistoriesRequest = strictRecord({
  version: z.literal(1),
  pages: z
    .array(strictRecord({ resourceId: ResourceId, after: z.int().min(0) }))
    .min(1)
    .max(DOCUMENT_STATES_BATCH),
});
export type PageHistoriesRequest = z.infer<typeof PageHistoriesRequest>;

/** The most page text in one answer. */
export const PAGE_HISTORIES_TEXT_BUDGET = 8 * 1024 * 1024;

export const PageHistories = strictRecord({
  /** `more` says that further versions of the page wait for another request. */
  histories: z.array(strictRecord({ resourceId: ResourceId, versions: z.array(PageVersion), more: z.boolean() })),
});
export type PageHistories = z.infer<typeof PageHistories>;
