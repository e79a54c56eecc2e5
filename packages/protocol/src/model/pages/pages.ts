import { openRecord, record, strictRecord, z } from '../../util/schema.ts';
import { DocumentPath, PagePath } from '../paths/path-records.ts';
import { Actor } from '../vocabulary.ts';

/** The frontmatter that the application itself reads; everything else a person wrote there stays. */
export const PageFrontmatter = openRecord({
  tags: z.array(z.string()).optional(),
  icon: z.string().optional(),
  created: z.string().optional(),
  modified: z.string().optional(),
  /** On a folder's own page: what every agent that writes into the folder reads first. */
  agentNotes: z.string().optional(),
});
export type PageFrontmatter = z.infer<typeof PageFrontmatter>;

export const MAX_FOLDER_NOTES = 4000;

/** What a folder's own page tells agents. */
export const FolderNotes = record({ folder: z.string(), notes: z.string().max(MAX_FOLDER_NOTES) });
export type FolderNotes = z.infer<typeof FolderNotes>;

export const PageMeta = record({
  path: PagePath,
  title: z.string(),
  tags: z.array(z.string()),
  updatedAt: z.string(),
});
export type PageMeta = z.infer<typeof PageMeta>;

/** A page that an agent changed after the person last opened it on this device. */
export const UnreadPage = record({ path: PagePath, by: Actor, at: z.string() });
export type UnreadPage = z.infer<typeof UnreadPage>;

/** When this device last opened each page. */
export const OpenedPagesFileV1 = strictRecord({
  v: z.literal(1),
  opened: z.record(z.string().min(1), z.string()).default(() => ({})),
});
export type OpenedPagesFileV1 = z.infer<typeof OpenedPagesFileV1>;

export const emptyOpenedPages = (): OpenedPagesFileV1 => ({ v: 1, opened: {} });

export const SearchHit = record({
  path: DocumentPath,
  title: z.string(),
  snippet: z.string(),
  /** Higher ranks first. */
  score: z.number(),
});
export type SearchHit = z.infer<typeof SearchHit>;

/** A wiki link that leads to the page asked about. */
export const BacklinkHit = record({
  fromPath: PagePath,
  target: z.string(),
  line: z.int().min(1),
  snippet: z.string().optional(),
});
export type BacklinkHit = z.infer<typeof BacklinkHit>;
