// The text of uploaded files, taken out once and kept beside them.
import { canvasText, parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import type { AttachmentText } from '../../tools/context.ts';
import { hasExtract, kindOf, type FileKind, type FileSource } from './turn-file.ts';

type Place = Pick<FileSource, 'engine' | 'store' | 'threadId'>;

/**
 * The two expected failures come back as values, while errors of the store or the engine are
 * thrown to the caller. An id made for an upload keeps the extension, as in "….mp3", so the kind
 * can be told from the id alone.
 */
export async function readAttachmentText(
  place: Place,
  { fileId, name = fileId, kind = kindOf(name) }: { fileId: string; name?: string; kind?: FileKind },
): Promise<AttachmentText> {
  if (kind !== 'canvas' && !hasExtract(kind)) return { failure: 'unsupported' };
  const { store, threadId } = place;
  // Only null means that no text was kept. An empty text counts as kept and is not extracted
  // again.
  const kept = await store.readExtract(threadId, fileId);
  if (kept !== null) return { text: kept };
  const bytes = await store.readFile(threadId, fileId);
  if (!bytes) return { failure: 'not found' };
  // The text of a canvas is parsed anew on each read and never stored.
  return { text: kind === 'canvas' ? canvasBody(bytes) : await keepExtract(place, { fileId, name, bytes }) };
}

export async function keepExtract(
  { engine, store, threadId }: Place,
  { fileId, name, bytes }: { fileId: string; name: string; bytes: Uint8Array },
): Promise<string> {
  const { text } = await engine['file.extractBytes']({ name, bytes });
  // A failed write fails the whole call, even though the text is already there.
  await store.writeExtract(threadId, fileId, text);
  return text;
}

/** What a canvas says, a line for each text and frame name. */
export const canvasBody = (bytes: Uint8Array): string =>
  canvasText(parseCanvas(new TextDecoder().decode(bytes))).join('\n');
