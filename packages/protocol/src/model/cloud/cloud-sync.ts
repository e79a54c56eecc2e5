// The state of cloud sync as the person sees it: what syncs, what does not, and what waits for a decision.
import { ownEntry, strictRecord, z } from '../../util/schema.ts';
import { AttentionReason } from './attention-reasons.ts';
import { WorkspaceStorage } from './cloud-feed.ts';
import { CommandErrorCode } from './cloud-resources.ts';
import { classifyFile } from '../paths/file-kinds.ts';
import { isMachineryPath, isUnderFolder } from '../paths/paths.ts';

const Count = z.int().min(0);

/** What this device leaves out of a synced workspace. */
export const SyncSelection = strictRecord({
  excludedFolders: z.array(z.string()),
  images: z.boolean(),
  audio: z.boolean(),
  videos: z.boolean(),
  pdfs: z.boolean(),
});
export type SyncSelection = z.infer<typeof SyncSelection>;

export const SYNC_EVERYTHING: Readonly<SyncSelection> = {
  excludedFolders: [],
  images: true,
  audio: true,
  videos: true,
  pdfs: true,
};

type SelectionFlag = Exclude<keyof SyncSelection, 'excludedFolders'>;
const FLAG_OF_KIND: Readonly<Record<string, SelectionFlag>> = {
  image: 'images',
  audio: 'audio',
  video: 'videos',
  pdf: 'pdfs',
};

/** Machinery always syncs; pages and canvases are left out only with their folder. */
export function keptOutOfSync(selection: SyncSelection, path: string): boolean {
  if (isMachineryPath(path)) return false;
  if (selection.excludedFolders.some((folder) => isUnderFolder(folder, path))) return true;
  const flag = ownEntry(FLAG_OF_KIND, classifyFile(path));
  return flag !== undefined && !selection[flag];
}

export const UnsyncedReason = z.enum(['too_large', 'unsafe_name', 'name_clash', 'unreadable']);
export type UnsyncedReason = z.infer<typeof UnsyncedReason>;

/** An item here that the cloud will not take. */
export const UnsyncedFile = strictRecord({
  path: z.string(),
  reason: UnsyncedReason,
  /** A folder keeps its whole content from syncing. */
  folder: z.boolean(),
  size: Count.optional(),
  /** A name that would solve the problem. */
  suggestion: z.string().optional(),
});
export type UnsyncedFile = z.infer<typeof UnsyncedFile>;

export const SkipReason = z.enum([...UnsyncedReason.options, 'taken_in_workspace', 'link']);
export type SkipReason = z.infer<typeof SkipReason>;
export const SkippedItem = UnsyncedFile.extend({ reason: SkipReason });
export type SkippedItem = z.infer<typeof SkippedItem>;

/** What joining this folder to a cloud workspace would send. */
export const UploadPreview = strictRecord({
  pages: Count,
  /** How many of the pages are the person's own agent memory, which nobody else sees. */
  memories: Count,
  /** And those of somebody who was signed in on this device before. */
  othersMemories: Count.optional(),
  canvases: Count,
  files: Count,
  folders: Count,
  bytes: Count,
  /** Pages and files whose path the workspace already holds. */
  alsoInWorkspace: Count,
  /** The same one by one, with folders, each for the person to settle. */
  alsoHeld: z.array(strictRecord({ path: z.string(), folder: z.boolean(), suggestion: z.string().optional() })),
  definitions: strictRecord({ agents: Count, skills: Count, tasks: Count, integrations: Count }),
  storage: WorkspaceStorage,
  skipped: z.array(SkippedItem),
});
export type UploadPreview = z.infer<typeof UploadPreview>;

/** "use_account" takes the cloud's version, "replace" this device's. */
export const ImportChoice = strictRecord({
  path: z.string(),
  choice: z.enum(['keep_both', 'use_account', 'replace']),
});
export type ImportChoice = z.infer<typeof ImportChoice>;

/** Why a reconcile stopped short, as far as it helps the person. */
export const SyncFailure = z.enum([
  'signed_out',
  'unreachable',
  'refused',
  'server_error',
  'incompatible',
  'not_accepted',
  'app_error',
]);
export type SyncFailure = z.infer<typeof SyncFailure>;

/** Of a workspace folder, or of the person's own folder. Null where it follows no cloud workspace. */
export const CloudSyncStatus = strictRecord({
  workspaceId: z.string().nullable(),
  workspaceName: z.string().nullable(),
  userId: z.string().nullable(),
  syncedAt: z.string().nullable(),
  /** Of the latest reconcile. */
  failure: SyncFailure.nullable(),
  /** Local changes that the cloud has not accepted yet. */
  pending: Count,
  attention: Count,
  /** True while content travels, not while the cloud is merely asked for changes. */
  syncing: z.boolean(),
  paused: z.boolean(),
  unsynced: z.array(UnsyncedFile),
  maxFileBytes: Count.nullable(),
  selection: SyncSelection,
});
export type CloudSyncStatus = z.infer<typeof CloudSyncStatus>;

export const CloudActivityEntry = strictRecord({
  at: z.string(),
  path: z.string(),
  event: z.enum(['uploaded', 'downloaded', 'removed', 'refused', 'recovered', 'failed']),
  /** The refusal, attention reason or failure behind the event. */
  detail: z.string().optional(),
});
export type CloudActivityEntry = z.infer<typeof CloudActivityEntry>;
export const CloudActivityLog = strictRecord({ entries: z.array(CloudActivityEntry) });
export type CloudActivityLog = z.infer<typeof CloudActivityLog>;

/** The windows carry out "review" and "save_copy" themselves; the engine carries out the others. */
export const AttentionChoice = z.enum(['retry', 'review', 'keep_both', 'save_copy', 'discard']);
export type AttentionChoice = z.infer<typeof AttentionChoice>;

/** Something that waits for the person's decision. */
export const AttentionItem = strictRecord({
  id: z.string(),
  /** Set-aside content, a refused command, or a version that waits for an open file. */
  kind: z.enum(['candidate', 'command', 'incoming']),
  path: z.string(),
  at: z.string(),
  reason: AttentionReason,
  /** The cloud's refusal of a command. */
  code: CommandErrorCode.optional(),
  /** The file version from which the set-aside bytes were edited. */
  baseVersion: z.int().optional(),
  /** The file version now on this device, null until it is newer than the base. */
  headVersion: z.int().nullable().optional(),
  /** Where the set-aside copy lies, relative to the workspace folder. */
  candidatePath: z.string().optional(),
  content: z.enum(['text', 'bytes']).optional(),
  choices: z.array(AttentionChoice),
});
export type AttentionItem = z.infer<typeof AttentionItem>;

/** Earliest first. */
export const AttentionList = strictRecord({ items: z.array(AttentionItem) });
export type AttentionList = z.infer<typeof AttentionList>;

export const AttentionErrorCode = z.enum([
  'unknown_item',
  'choice_not_offered',
  'name_required',
  'name_unavailable',
  'invalid_name',
  'file_in_use',
]);
export type AttentionErrorCode = z.infer<typeof AttentionErrorCode>;

/** The answer to restoring something from the cloud's trash. */
export const CloudTrashRestore = z.union([
  strictRecord({ restored: z.literal(true) }),
  /** The folder, itself in the trash, that has to be restored first. */
  strictRecord({ folderFirst: z.string() }),
  strictRecord({ refused: CommandErrorCode }),
  strictRecord({ failed: SyncFailure }),
]);
export type CloudTrashRestore = z.infer<typeof CloudTrashRestore>;
