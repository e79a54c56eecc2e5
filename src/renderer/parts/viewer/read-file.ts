import { readableText } from '@corvelane/protocol/util/file-text';

/** How much of a text is shown, counted like a string's length. */
export const TEXT_PREVIEW_LIMIT = 512 * 1024;

export interface ReadText {
  text: string;
  /** There is more in the file. */
  truncated: boolean;
}

export interface ReadBytes {
  bytes: ArrayBuffer;
  /** The bytes are only the file's beginning. */
  truncated: boolean;
}

export async function fetchFile(url: string, signal: AbortSignal, headers: HeadersInit = {}): Promise<Response> {
  const response = await fetch(url, { signal, cache: 'no-store', headers });
  if (!response.ok) throw new Error(`could not read the file (${response.status})`);
  return response;
}

/** Reads no further than what is kept, however large the file is. */
export async function readBytes(response: Response, limit: number): Promise<ReadBytes> {
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  for await (const part of response.body ?? []) {
    parts.push(part);
    size += part.length;
    if (size > limit) break;
  }
  const bytes = await new Blob(parts).arrayBuffer();
  return size > limit ? { bytes: bytes.slice(0, limit), truncated: true } : { bytes, truncated: false };
}

export async function readText(response: Response, limit: number): Promise<ReadText> {
  // No character takes more bytes for each unit of length.
  const { bytes, truncated } = await readBytes(response, 3 * (limit + 2));
  const text = readableText(new Uint8Array(bytes), truncated);
  return { text: text.slice(0, limit), truncated: text.length > limit };
}
