import { open, stat, type FileHandle } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { contentType } from './content-type.ts';
import type { Answer } from './origin.ts';

/** Answers a file of the disk, or the part of it that a player asks for. What is not a readable file is a 404. */
export async function fileAnswer(path: string, range?: string): Promise<Answer> {
  const type = await contentType(path);
  const file = await openFile(path);
  if (!file) return { status: 404, body: 'not found' };
  const { size } = await file.stat();
  const headers = { 'content-type': type, 'accept-ranges': 'bytes' };
  const part = partOf(range, size);
  if (part === 'outside' || size === 0) {
    await file.close();
    return part
      ? { status: 416, headers: { ...headers, 'content-range': `bytes */${size}` } }
      : { status: 200, headers };
  }
  const { start, end } = part ?? { start: 0, end: size - 1 };
  return {
    status: part ? 206 : 200,
    headers: {
      ...headers,
      'content-length': String(end - start + 1),
      ...(part && { 'content-range': `bytes ${start}-${end}/${size}` }),
    },
    body: Readable.toWeb(file.createReadStream({ start, end, highWaterMark: 1 << 18 })) as ReadableStream<Uint8Array>,
  };
}

async function openFile(path: string): Promise<FileHandle | null> {
  try {
    // Looked at first, since opening a pipe would wait for its writer.
    return (await stat(path)).isFile() ? await open(path) : null;
  } catch {
    return null;
  }
}

/** Reads a single range; the whole file answers any other request, as the protocol allows. */
function partOf(range: string | undefined, size: number): { start: number; end: number } | 'outside' | null {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? [];
  if (!first && !last) return null;
  if (first && last && Number(last) < Number(first)) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start <= end ? { start, end } : 'outside';
}
