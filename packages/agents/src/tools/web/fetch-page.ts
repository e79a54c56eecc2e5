import type { PluginFetchResponse } from '@corvelane/storage';
import { htmlToMarkdown } from './html-to-markdown.ts';

const MAX_PAGE_CHARS = 120_000;
export const MAX_PAGE_BYTES = 10 * 1024 * 1024;
/** Holds more text than an agent is given, unless a page is nearly all scripts. */
const MAX_HTML_CHARS = 3_000_000;
const TRUNCATED = '\n\n…[truncated]';

/** The text of a response, as far as an agent is given it. */
export async function pageText({ headers, bodyBytes: bytes }: PluginFetchResponse): Promise<string> {
  const type = headers['content-type'] ?? '';
  if (bytes.includes(0)) throw new Error(`it holds no text${type && ` but ${type}`}`);
  const body = decode(bytes, type);
  const html = type.toLowerCase().includes('html');
  const text = html ? await htmlToMarkdown(body.slice(0, MAX_HTML_CHARS)) : body;
  const cut = text.length > MAX_PAGE_CHARS || (html && body.length > MAX_HTML_CHARS);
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
