/*
 * Stores uploaded files with their conversation and makes the file parts that stand for them in a
 * message. Bytes are written at once, while text is taken out only when the caller runs
 * `extractText`, after the message is stored. Mentions get a part of the same shape with a
 * workspace address, so both are resolved the same way later.
 */
import { cvlAssetUrl, type AttachmentUpload } from '@corvelane/protocol';
import { cvlAttachmentUrl, newFileId } from '@corvelane/protocol/model/threads/attachments';
import { mediaTypeFor } from '@corvelane/protocol/util/media-type';
import type { FileUIPart } from 'ai';
import { keepExtract } from './attachment-text.ts';
import { hasExtract, kindOf, type FileSource } from './turn-file.ts';

type UploadPlace = Pick<FileSource, 'engine' | 'store' | 'threadId'>;

interface StoredUploads {
  /**
   * In the order of the uploads, including files without text.
   */
  readonly parts: FileUIPart[];
  /** May take long, so the message is stored first. */
  extractText(): Promise<void>;
}

export async function storeUploads(place: UploadPlace, uploads: readonly AttachmentUpload[]): Promise<StoredUploads> {
  const { detectMediaType } = await import('@ai-sdk/provider-utils');
  const stored = await Promise.all(
    uploads.map(async ({ name, bytes }) => {
      const fileId = newFileId(name);
      await place.store.writeFile(place.threadId, fileId, bytes);
      // The content decides before the name does. Plain text has no signature to detect, so
      // "notes.txt" gets its type from the name.
      const mediaType = detectMediaType({ data: bytes }) ?? mediaTypeFor(name);
      const url = cvlAttachmentUrl(place.threadId, fileId);
      return { part: { type: 'file' as const, mediaType, filename: name, url }, fileId, name, bytes };
    }),
  );
  const readable = stored.filter(({ part, name }) => hasExtract(kindOf(name, part.mediaType)));
  return {
    parts: stored.map(({ part }) => part),
    async extractText() {
      // What fails here is tried again when the text is first needed, and told then.
      await Promise.allSettled(readable.map((upload) => keepExtract(place, upload)));
    },
  };
}

/**
 * Nothing is checked here: a path without a file still gives a part, and the failure is told when
 * it is resolved.
 */
export const mentionPart = (path: string): FileUIPart => ({
  type: 'file',
  mediaType: mediaTypeFor(path),
  filename: path,
  url: cvlAssetUrl(path),
});
