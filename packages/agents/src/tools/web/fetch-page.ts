import { readCappedBody } from '@corvelane/storage';
import { htmlToMarkdown } from './html-to-markdown.ts';

const MAX_PAGE_CHARS = 120_000;
const MAX_PAGE_BYTES = 10 * 1024 * 1024;
const TRUNCATED = '\n\n…[truncated]';

/** The text of a response, as far as an agent is given it. */
export async function pageText(response: Response): Promise<string> {
  const type = response.headers.get('content-type') ?? '';
  const bytes = await readCappedBody(response, MAX_PAGE_BYTES, () => new Error('the page is too large'), true);
  if (bytes.includes(0)) throw new Error(`it holds no text${type && ` but ${type}`}`);
  const body = decode(bytes, type);
  const text = type.includes('html') ? await htmlToMarkdown(body) : body;
  const cut = text.length > MAX_PAGE_CHARS || bytes.length === MAX_PAGE_BYTES;
  return cut ? text.slice(0, MAX_PAGE_CHARS) + TRUNCATED : text;
}

function decode(bytes: Uint8Array, contentType: string): string {
  const charset = /charset="?([\w-]+)/i.exec(contentType)?.[1];
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    // A charset that nobody knows.
    return new TextDecoder().decode(bytes);
  }
}
