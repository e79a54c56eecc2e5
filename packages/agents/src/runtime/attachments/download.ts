/*
 * Loads the bytes behind attachment and workspace addresses when the model library asks for them.
 * Requests are loaded side by side and answered in their order. An address of neither sort gives
 * null, while one of ours that cannot be read throws and so fails the whole batch.
 */
import { parseAttachmentUrl, workspacePathOf } from '@corvelane/protocol/model/threads/attachments';
import { reasonOf } from '@corvelane/storage';
import { assertNoLink } from '../../tools/reach/refusals.ts';
import type { FileSource } from './turn-file.ts';

type Downloaded = { data: Uint8Array; mediaType: string | undefined } | null;

/** Gives the model library the bytes behind our own addresses, which nobody else can open. */
export const downloadFor =
  (source: FileSource) =>
  (requests: readonly { url: URL }[]): Promise<Downloaded[]> =>
    Promise.all(
      requests.map(async ({ url }) => {
        const data = await bytesOf(source, url.href);
        return data && { data, mediaType: undefined };
      }),
    );

async function bytesOf({ engine, store, threadId }: FileSource, url: string): Promise<Uint8Array | null> {
  const attached = parseAttachmentUrl(url);
  if (attached) {
    // An upload of another conversation gives null like a foreign address, without a read.
    if (attached.threadId !== threadId) return null;
    const bytes = await store.readFile(threadId, attached.fileId);
    if (!bytes) throw new Error(`the attached file "${attached.fileId}" could not be read`);
    return bytes;
  }
  const path = workspacePathOf(url);
  if (path === null) return null;
  try {
    // Stands before the read, so nothing is loaded when it throws, and inside the `try`, so its
    // reason gets the same wording.
    await assertNoLink({ engine }, path);
    return (await engine['file.read']({ path })).bytes;
  } catch (error) {
    const why = reasonOf(error);
    throw new Error(`the mentioned file "${path}" could not be read: ${why}`, { cause: error });
  }
}
