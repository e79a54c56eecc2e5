import type { Text } from '@codemirror/state';

const FENCE = /^---\r?$/;
/** A fence further down belongs to the text. */
const LAST_LINE = 60;

/** The position after the frontmatter block and its line break; 0 without one. */
export function frontmatterEnd(doc: Text): number {
  if (!FENCE.test(doc.line(1).text)) return 0;
  for (let number = 2; number <= Math.min(LAST_LINE, doc.lines); number++) {
    const line = doc.line(number);
    if (FENCE.test(line.text)) return Math.min(line.to + 1, doc.length);
  }
  return 0;
}
