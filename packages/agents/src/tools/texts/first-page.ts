/** The most characters of a text that an agent is given at once. */
export const READ_PAGE_CHARS = 60_000;

/** A line end at the very end begins no further line. */
export function linesOf(text: string): string[] {
  const lines = text.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** Which lines are wanted; they count from 1, and both ends are included. */
export interface LineRange {
  readonly from?: number | undefined;
  readonly to?: number | undefined;
  readonly numbered?: boolean | undefined;
}

export interface TextPage {
  readonly text: string;
  /** The first and the last line shown. */
  readonly from: number;
  readonly to: number;
  readonly total: number;
  /** The first line, where it alone is longer than a page. */
  readonly cutLine?: number;
  /** Whether this is the unchanged text. */
  readonly whole: boolean;
}

/** As many of the wanted lines as fit. The first wanted line must be there. */
export function pageOf(text: string, { from = 1, to: last = Infinity, numbered = false }: LineRange = {}): TextPage {
  const lines = linesOf(text);
  const total = lines.length;
  const shown = (line: number): string => (numbered ? `${line}\t${lines[line - 1]!}` : lines[line - 1]!);
  const first = lines[from - 1] ?? '';
  if (first.length > READ_PAGE_CHARS) {
    const cut = first.slice(0, READ_PAGE_CHARS);
    return { text: numbered ? `${from}\t${cut}` : cut, from, to: from, total, cutLine: from, whole: false };
  }
  const page: string[] = [];
  let length = -1;
  for (let line = from; line <= Math.min(last, total); line += 1) {
    const next = shown(line);
    length += 1 + next.length;
    if (length > READ_PAGE_CHARS && page.length > 0) break;
    page.push(next);
  }
  const whole = page.length === total;
  return { text: whole && !numbered ? text : page.join('\n'), from, to: from - 1 + page.length, total, whole };
}

export const firstPage = (text: string): TextPage => pageOf(text);
