import type { BlobChecksum } from '@corvelane/protocol/model/cloud/cloud-blobs';
import type { FileHead, ManifestEntry } from '@corvelane/protocol/model/cloud/cloud-feed';
import { ResourceKind } from '@corvelane/protocol/model/cloud/cloud-resources';
import { ContentEpoch, ResourceId } from '@corvelane/protocol/model/vocabulary';
import { record, z } from '@corvelane/protocol/util/schema';
import type { FileIdentity } from '@corvelane/storage';

/**
 * What a page's text or a canvas's scene still owes:
 * - "send": this device has something that the cloud lacks;
 * - "fetch": the cloud has something that is still to arrive here;
 * - "clash": the folder had a file of that name before the cloud's came; nothing is sent until the two were compared;
 * - "rejoin": the page came back without its saved document, so that the cloud's takes its place.
 */
export const TextWaiting = z.enum(['send', 'fetch', 'clash', 'rejoin']);
export type TextWaiting = z.infer<typeof TextWaiting>;

/** Bytes that this device and the cloud both have. */
export interface HeldBytes {
  checksum: BlobChecksum;
  size: number;
  mtimeMs: number;
}

/** A folder, page, canvas or file of the cloud workspace, and what this device has of it. */
export interface ResourceRecord {
  id: ResourceId;
  parentId: ResourceId | null;
  kind: ResourceKind;
  name: string;
  /** Where it stands, or stood when it was deleted. */
  path: string;
  /** The cloud's revision of name and place; 0 until it has accepted what was made here. */
  metadataRevision: number;
  contentEpoch: ContentEpoch;
  fileVersion: number | null;
  deletedAt: string | null;
  held: HeldBytes | null;
  head: FileHead | null;
  wanted: { fileVersion: number; at: string } | null;
  textWaiting: TextWaiting | null;
  historyVersion: number;
  /** What tells the resource's own file from any other at its path. Null while there is none. */
  local: FileIdentity | null;
}

/** A resource's name and place, as the cloud lists it or as they were changed here. */
export type Entry = Omit<ManifestEntry, 'head'>;

export const entryOf = ({ id, parentId, kind, name, metadataRevision, contentEpoch }: ResourceRecord): Entry => ({
  id,
  parentId,
  kind,
  name,
  metadataRevision,
  contentEpoch,
});

const Row = record({
  id: ResourceId,
  parent_id: ResourceId.nullable(),
  kind: ResourceKind,
  name: z.string(),
  path: z.string(),
  metadata_revision: z.int(),
  content_epoch: ContentEpoch,
  file_version: z.int().nullable(),
  head_version: z.int().nullable(),
  head_size: z.int().nullable(),
  head_modified_at: z.string().nullable(),
  file_checksum: z.string().nullable(),
  file_size: z.int().nullable(),
  file_mtime: z.number().nullable(),
  wanted_version: z.int().nullable(),
  wanted_at: z.string().nullable(),
  text_waiting: TextWaiting.nullable(),
  history_version: z.int(),
  local_ino: z.string().nullable(),
  local_size: z.int().nullable(),
  local_mtime: z.string().nullable(),
  deleted_at: z.string().nullable(),
});

type Row = z.infer<typeof Row>;

const KINDS: ReadonlySet<unknown> = new Set(ResourceKind.options);
const ID = /^[\da-f]{8}-[\da-f]{4}-7[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
const isId = (value: unknown): boolean => typeof value === 'string' && ID.test(value);

/**
 * Every round reads all rows, and the schema would take far longer to check them than the database to give them. So it is
 * asked only about a row that looks wrong; the rest is as the columns allow.
 */
const isSound = (row: Record<string, unknown>): boolean =>
  KINDS.has(row['kind']) &&
  isId(row['id']) &&
  (row['parent_id'] === null || isId(row['parent_id'])) &&
  Number(row['content_epoch']) >= 1;

export function resourceOf(stored: Record<string, unknown>): ResourceRecord {
  const row = isSound(stored) ? (stored as Row) : Row.parse(stored);
  return {
    id: row.id,
    parentId: row.parent_id,
    kind: row.kind,
    name: row.name,
    path: row.path,
    metadataRevision: row.metadata_revision,
    contentEpoch: row.content_epoch,
    fileVersion: row.file_version,
    deletedAt: row.deleted_at,
    held:
      row.file_checksum === null
        ? null
        : whole({ checksum: row.file_checksum, size: row.file_size, mtimeMs: row.file_mtime }),
    head:
      row.head_version === null
        ? null
        : whole({ version: row.head_version, size: row.head_size, modifiedAt: row.head_modified_at }),
    wanted: row.wanted_version === null ? null : whole({ fileVersion: row.wanted_version, at: row.wanted_at }),
    textWaiting: row.text_waiting,
    historyVersion: row.history_version,
    local: whole({ ino: row.local_ino, size: row.local_size, mtimeNs: row.local_mtime }),
  };
}

type Whole<Parts> = { [Name in keyof Parts]: NonNullable<Parts[Name]> };

/** Columns that count only together. */
function whole<Parts extends object>(parts: Parts): Whole<Parts> | null {
  return Object.values(parts).includes(null) ? null : (parts as Whole<Parts>);
}
