/** By when something must be done, as the page's clock counts. */
export type Deadline = number;

const CHUNK = 1024;
/** More than could be converted in time. */
const MOST_ELEMENTS = 50_000;
const DEEPEST = 100;
const LONGEST_BLANK = 2000;
const LONGEST_INLINE_CODE = 20_000;

/**
 * Parses HTML that comes from outside; null when it is too much. A few kilobytes of unclosed tags can stand for
 * millions of elements, so it is parsed piece by piece. Nothing in it runs or is loaded.
 */
export function parseHtml(html: string, deadline: Deadline): HTMLElement | null {
  const page = document.implementation.createHTMLDocument();
  page.open();
  const elements = page.getElementsByTagName('*');
  for (let at = 0; at < html.length; at += CHUNK) {
    if (performance.now() > deadline) return null;
    page.write(html.slice(at, at + CHUNK));
    // Each open mark is made anew in every block that follows, so depth is refused before it multiplies.
    if (depthAtEnd(page) > DEEPEST || elements.length > MOST_ELEMENTS) return null;
  }
  page.close();
  return page.body;
}

function depthAtEnd({ body }: Document): number {
  let depth = 0;
  for (let element = body?.lastElementChild; element; element = element.lastElementChild) depth++;
  return depth;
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
