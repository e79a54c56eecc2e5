// The versions that the cloud keeps of a page.
import { strictRecord, Uuid, z } from '../../util/schema.ts';
import { DOCUMENT_STATES_BATCH } from '../cloud/cloud-feed.ts';
import { PageWriter } from './page-document.ts';
import { ResourceId } from '../vocabulary.ts';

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
