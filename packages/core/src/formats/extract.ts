import { classifyFile } from '@corvelane/protocol';
import { readableText } from '@corvelane/protocol/util/file-text';
import type { FileStore } from '@corvelane/storage';
import { threadAnswer } from '@corvelane/storage/thread-answer';
import { isText } from './is-text.ts';
import { NoTextError } from './no-text-error.ts';
import type { DocumentToRead } from './read-thread.ts';

/** Counted like a string's length. */
export const MAX_EXTRACT_CHARS = 200_000;
/** No character takes more bytes for each unit of length, so these always hold a text that is too long. */
const BYTES_DECODED = 3 * (MAX_EXTRACT_CHARS + 2);
/** Several times what the largest documents take that people write. */
const LIMITS = { longestMs: 60_000, mostMemoryMb: 2048 };

export interface ExtractedText {
  kind: ReturnType<typeof classifyFile>;
  text: string;
  /** Present only when the text was cut. */
  truncated?: true;
}

const TEXTLESS: ReadonlySet<string> = new Set(['canvas', 'image', 'video', 'audio', 'pptx']);

/** The text that a file holds; its name decides how it is read. */
export async function extractBytes(name: string, bytes: Uint8Array): Promise<ExtractedText> {
  const kind = classifyFile(name);
  switch (kind) {
    case 'markdown':
    case 'html':
    case 'csv':
    case 'text':
      return capped(kind, decode(bytes));
    case 'docx':
    case 'spreadsheet':
    case 'pdf':
      return readDocument(name, kind, bytes);
    case 'unknown':
      if (isText(bytes)) return capped('text', decode(bytes));
      break;
    case 'canvas':
    case 'image':
    case 'video':
    case 'audio':
    case 'pptx':
  }
  throw new NoTextError(name, kind);
}

async function readDocument(name: string, kind: DocumentToRead['kind'], bytes: Uint8Array): Promise<ExtractedText> {
  const wanted: DocumentToRead = { kind, bytes, length: MAX_EXTRACT_CHARS + 1 };
  try {
    return capped(kind, await threadAnswer(new URL('./read-thread.ts', import.meta.url), wanted, LIMITS));
  } catch (cause) {
    // The libraries that read these formats only tell which part of the bytes they did not like.
    throw new Error(`${name} cannot be read. It is damaged, or locked by a password.`, { cause });
  }
}

/** Of a text only as much is read as is kept, and of a film nothing. */
export async function extractFile(
  store: Pick<FileStore, 'readBinary' | 'readStart'>,
  path: string,
): Promise<ExtractedText> {
  const kind = classifyFile(path);
  if (TEXTLESS.has(kind)) throw new NoTextError(path, kind);
  const whole = kind === 'docx' || kind === 'spreadsheet' || kind === 'pdf';
  return extractBytes(path, whole ? await store.readBinary(path) : await store.readStart(path, BYTES_DECODED));
}

const decode = (bytes: Uint8Array): string =>
  readableText(bytes.subarray(0, BYTES_DECODED), bytes.length >= BYTES_DECODED);

function capped(kind: ExtractedText['kind'], text: string): ExtractedText {
  return text.length > MAX_EXTRACT_CHARS
    ? { kind, text: text.slice(0, MAX_EXTRACT_CHARS), truncated: true }
    : { kind, text };
}
