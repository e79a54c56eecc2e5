export interface OutlineHeading {
  level: number;
  text: string;
  /** Counts from 1. */
  line: number;
}

export function extractOutline(markdown: string): OutlineHeading[] {
  const headings: OutlineHeading[] = [];
  let fenced = false;
  for (const [index, line] of markdown.split('\n').entries()) {
    if (/^(?:```|~~~)/.test(line)) fenced = !fenced;
    const [, marks, text] = (!fenced && /^(#{1,6})\s+(\S.*)/.exec(line)) || [];
    if (marks && text) headings.push({ level: marks.length, text: withoutClosingMarks(text), line: index + 1 });
  }
  return headings;
}

const withoutClosingMarks = (text: string): string =>
  text
    .trimEnd()
    .replace(/(?<=\s)#+$/, '')
    .trimEnd();
