/** By when something must be done, as the page's clock counts. */
export type Deadline = number;

const CHUNK = 4096;
const DEEPEST = 100;
const LONGEST_BLANK = 2000;
const LONGEST_INLINE_CODE = 20_000;

/**
 * Parses HTML that comes from outside; null when that takes too long. A few kilobytes of unclosed tags can stand for
 * millions of elements, so it is parsed piece by piece. Nothing in it runs or is loaded.
 */
export function parseHtml(html: string, deadline: Deadline): HTMLElement | null {
  const page = document.implementation.createHTMLDocument();
  page.open();
  for (let at = 0; at < html.length; at += CHUNK) {
    if (performance.now() > deadline) return null;
    page.write(html.slice(at, at + CHUNK));
  }
  page.close();
  return page.body;
}

/** Whether a converter would go over the same text again and again: no text that a person copies is like that. */
export function isTangled(body: HTMLElement): boolean {
  if (body.querySelector(Array.from({ length: DEEPEST }, () => '*').join('>'))) return true;
  for (const [blank] of body.textContent.matchAll(/\s+/g)) if (blank.length > LONGEST_BLANK) return true;
  return [...body.querySelectorAll('code')].some(
    (code) => code.textContent.length > LONGEST_INLINE_CODE && !isCodeBlock(code),
  );
}

const isCodeBlock = ({ parentNode, previousSibling, nextSibling }: Element): boolean =>
  parentNode?.nodeName === 'PRE' && !previousSibling && !nextSibling;
