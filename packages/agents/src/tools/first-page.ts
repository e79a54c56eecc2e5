/** The most characters of a text that an agent is given at once. */
export const READ_PAGE_CHARS = 60_000;

/** A line end at the very end begins no further line. */
export function linesOf(text: string): string[] {
  const lines = text.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

export interface FirstPage {
  readonly text: string;
  /** The last line shown. */
  readonly to: number;
  readonly total: number;
  /** The first line, where it alone is longer than a page. */
  readonly cutLine?: number;
  readonly whole: boolean;
}

export function firstPage(text: string): FirstPage {
  const lines = linesOf(text);
  const total = lines.length;
  const [first = ''] = lines;
  if (first.length > READ_PAGE_CHARS) {
    return { text: first.slice(0, READ_PAGE_CHARS), to: 1, total, cutLine: 1, whole: false };
  }
  let to = 0;
  let length = -1;
  while (to < total && length + 1 + lines[to]!.length <= READ_PAGE_CHARS) length += 1 + lines[to++]!.length;
  return to === total
    ? { text, to, total, whole: true }
    : { text: lines.slice(0, to).join('\n'), to, total, whole: false };
}
