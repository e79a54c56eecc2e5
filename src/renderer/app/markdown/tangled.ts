const DEEPEST = 100;

/** One mark of a quote or list item, with what indents it. */
const CONTAINER = /[ \t]*(?:>|[-+*](?=[ \t])|\d{1,9}[.)](?=[ \t]))/y;
const FAR_INDENTED = new RegExp(`^[ \\t]{${DEEPEST * 2},}(?:[-+*>]|\\d{1,9}[.)])`, 'm');
const EMPTY_LINE_OR_MARKS = /\n[ \t]*\n|[*_~]+/g;

/**
 * Whether a text nests quotes, lists or emphasis so deeply that nobody wrote it to be read. The time that the parser
 * takes for it grows with the square of the depth, up to minutes.
 */
export const isTangled = (markdown: string): boolean =>
  FAR_INDENTED.test(markdown) || markdown.split('\n').some(nestsContainers) || nestsEmphasis(markdown);

function nestsContainers(line: string): boolean {
  CONTAINER.lastIndex = 0;
  for (let depth = 0; depth < DEEPEST; depth++) if (!CONTAINER.test(line)) return false;
  return true;
}

/** Looks for many ends in a row that each have a beginning: beginnings alone, as in program code, cost nothing. */
function nestsEmphasis(markdown: string): boolean {
  let open = 0;
  let closed = 0;
  for (const { 0: marks, index } of markdown.matchAll(EMPTY_LINE_OR_MARKS)) {
    const before = markdown[index - 1] ?? ' ';
    const after = markdown[index + marks.length] ?? ' ';
    if (marks.startsWith('\n')) open = closed = 0;
    else if (open > 0 && /\S/.test(before) && !/[\p{L}\p{N}]/u.test(after)) {
      const ended = Math.min(open, marks.length);
      open -= ended;
      closed += ended;
    } else if (/\S/.test(after)) {
      open += marks.length;
      closed = 0;
    }
    if (closed > DEEPEST) return true;
  }
  return false;
}
