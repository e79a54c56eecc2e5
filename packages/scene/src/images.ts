import { IMAGE_MIME_TYPES } from '#library';
import type { CanvasDocument, CanvasFile } from '@corvelane/protocol';

/** In decoded bytes; an image pasted into the editor has the same limit. */
export const MAX_IMAGE_BYTES = 4 * 1024 * 1024;
const DATA_URL = /^data:([^;,]+);base64,([A-Za-z0-9+/]*={0,2})$/;
export const SUPPORTED_IMAGE_MIME_TYPES: readonly string[] = Object.values(IMAGE_MIME_TYPES);

export function assertValidImageFile({ mimeType, dataURL }: CanvasFile): void {
  if (!SUPPORTED_IMAGE_MIME_TYPES.includes(mimeType)) {
    const types = SUPPORTED_IMAGE_MIME_TYPES.join(', ');
    throw new Error(`"${mimeType}" is not an image type this canvas accepts (${types}).`);
  }
  const [, mediaType, payload = ''] = DATA_URL.exec(dataURL) ?? [];
  if (mediaType === undefined) {
    throw new Error(`This file's dataURL is not a base64 image data URL ("data:<mime>;base64,<payload>").`);
  }
  if (mediaType !== mimeType) {
    throw new Error(`dataURL declares media type "${mediaType}", which does not match mimeType "${mimeType}".`);
  }
  if (!payload || payload.length % 4) throw new Error(`This file's dataURL payload is not valid base64.`);
  const padding = payload.endsWith('==') ? 2 : Number(payload.endsWith('='));
  const bytes = (payload.length / 4) * 3 - padding;
  if (bytes > MAX_IMAGE_BYTES) {
    throw new Error(`This image is ${bytes} bytes, over the ${MAX_IMAGE_BYTES}-byte limit a pasted image gets too.`);
  }
}

type Files = CanvasDocument['files'];

/** The id under which the canvas holds the image, and the files with it. The same image is stored once. */
export function resolveImageFile(
  files: Files,
  candidateId: string,
  file: CanvasFile,
): { fileId: string; files: Files } {
  assertValidImageFile(file);
  const same = Object.entries(files).find(
    ([, known]) => known.mimeType === file.mimeType && known.dataURL === file.dataURL,
  );
  if (same) return { fileId: same[0], files };
  if (Object.hasOwn(files, candidateId)) {
    throw new Error(`fileId "${candidateId}" already names a different image in this canvas's files.`);
  }
  return { fileId: candidateId, files: { ...files, [candidateId]: { ...file, id: candidateId } } };
}
