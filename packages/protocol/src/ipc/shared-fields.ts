// Fields and answers that several engine methods have in common. Plain field tables are spread into their records.
import {
  MAX_ATTACHMENT_NAME,
  MAX_PROJECT_UPLOAD_BYTES,
  MAX_PROJECT_UPLOADS,
  projectUploadLimits,
} from '../model/threads/attachment-limits.ts';
import { SAFE_ID } from '../model/vocabulary.ts';
import { record, z } from '../util/schema.ts';

/** Ties a change to the conversation and the tool call that made it. */
export const ConversationStamp = { threadId: z.string().optional(), toolCallId: z.string().optional() };
export type ConversationStamp = z.infer<z.ZodObject<typeof ConversationStamp>>;

/** Typed by hand, since the inferred type refuses bytes whose buffer might be shared. */
export const Bytes: z.ZodType<Uint8Array, Uint8Array> = z.instanceof(Uint8Array);

/** A file sent with a request. */
export const AttachmentUpload = record({
  name: z.string().min(1).max(MAX_ATTACHMENT_NAME),
  bytes: Bytes,
});
export type AttachmentUpload = z.infer<typeof AttachmentUpload>;

const paths = z.array(z.string()).default(() => []);

export const TaskAttachmentFields = {
  attachments: paths,
  attachmentSources: paths,
  uploads: z.array(AttachmentUpload).default(() => []),
};

export const ProjectAttachmentFields = {
  attachmentSources: paths,
  uploads: z
    .array(AttachmentUpload)
    .refine(
      (uploads) =>
        uploads.length <= MAX_PROJECT_UPLOADS &&
        uploads.every(({ bytes }) => bytes.byteLength <= MAX_PROJECT_UPLOAD_BYTES),
      projectUploadLimits(),
    )
    .default(() => []),
};

/** A page whose links a move could not rewrite. */
export const FailedPage = record({ path: z.string(), code: z.string() });
export type FailedPage = z.infer<typeof FailedPage>;

export const MaybeFailedPages = { failedPages: z.array(FailedPage).optional() };

export const MoveResult = record({ rewrittenLinks: z.number(), failedPages: z.array(FailedPage) });
export type MoveResult = z.infer<typeof MoveResult>;

/** Why a decision on a proposal did not take. That is an answer, not an error. */
export const CheckpointDecisionRefused = z.enum([
  'decided_elsewhere',
  'page_not_synced',
  'page_deleted',
  'file_changed',
  'read_only',
]);
export type CheckpointDecisionRefused = z.infer<typeof CheckpointDecisionRefused>;

export const MaybeRefused = { refused: CheckpointDecisionRefused.optional() };

/** The most run ids, and the most thread ids, that one listing of checkpoints may name. */
export const CHECKPOINT_LIST_IDS = 200;

/** Names a file in the engine, so it must not lead anywhere else. */
export const occurrenceId = z.string().regex(SAFE_ID, 'must not look like a path');
