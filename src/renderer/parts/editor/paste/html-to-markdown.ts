// @ts-expect-error The package comes without types.
import { gfm } from '@joplin/turndown-plugin-gfm';
import Turndown from 'turndown';
import { markUpOfficeHtml, noteMark } from './office-html.ts';
import { type Deadline, isTangled, parseHtml } from './parse-html.ts';
import { tidyMarkdown } from './tidy-markdown.ts';

/** Enough for a long article. */
const LONGEST_MS = 1500;

/** What no cell of a Markdown table can hold. */
const UNFIT_CELL = ':is(td, th) :is(ul, ol, h1, h2, h3, h4, h5, h6, pre, blockquote, hr, table)';

interface Indentation {
  /** The width of one step, in columns. */
  readonly unit: number;
  readonly of: (columns: number) => string;
}

/** The Markdown for copied HTML; null where its plain text serves better, or where it would keep the window waiting. */
export function htmlToMarkdown(html: string, indentation: Indentation): string | null {
  const deadline = performance.now() + LONGEST_MS;
  const body = parseHtml(html, deadline);
  if (!body || isTangled(body) || body.querySelector(UNFIT_CELL)) return null;
  markUpOfficeHtml(body);
  try {
    return tidyMarkdown(converter(indentation, deadline).turndown(body)) || null;
  } catch (error) {
    if (error instanceof TookTooLong) return null;
    throw error;
  }
}

class TookTooLong extends Error {}

function converter(indentation: Indentation, deadline: Deadline): Turndown {
  const service = new Turndown({ headingStyle: 'atx', codeBlockStyle: 'fenced', bulletListMarker: '-' });
  service.use(gfm);
  service.remove(['style', 'script', 'title', 'meta', 'link', 'noscript']);
  service.addRule('the whole copy', {
    // Google Docs wraps all that was copied in one of these.
    filter: ({ nodeName, id }) => nodeName === 'B' && id.startsWith('docs-internal-guid-'),
    replacement: (content) => content,
  });
  service.addRule('note', {
    filter: (element) => element.nodeName === 'A' && noteMark(element) !== null,
    replacement: (_, link) => noteMark(link as HTMLElement)!,
  });
  service.addRule('list item', {
    filter: 'li',
    replacement: (content, item) => {
      const marker = markerOf(item as HTMLElement);
      const lineStart = `\n${indentation.of(Math.max(indentation.unit, marker.length))}`;
      return marker + itemText(content).replaceAll('\n', lineStart) + (item.nextSibling ? '\n' : '');
    },
  });
  // Rules are asked the last one first, and for each element.
  service.addRule('the clock', {
    filter: () => {
      if (performance.now() > deadline) throw new TookTooLong();
      return false;
    },
  });
  return service;
}

function markerOf(item: HTMLElement): string {
  const list = item.parentElement;
  if (list?.nodeName !== 'OL') return '- ';
  return `${Number(list.getAttribute('start') || 1) + [...list.children].indexOf(item)}. `;
}

function itemText(content: string): string {
  let end = content.length;
  while (content[end - 1] === '\n') end--;
  const text = content
    .slice(0, end)
    .replace(/^\n+/, '')
    .replace(/^(\[[ x]\]) +/, '$1 ');
  return end < content.length ? `${text}\n` : text;
}
