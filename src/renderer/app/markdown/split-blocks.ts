// A link or note defined in one place counts everywhere, and these kinds of raw HTML reach over empty lines.
const REACHES_FAR = /\]:|^ {0,3}<(?:[!?]|script|pre|style|textarea)/im;
const FENCE = /^( {0,3})(`{3,}(?!.*`)|~{3,})/;
const LIST_ITEM = /^([-+*]|\d{1,9}[.)])( *)(?:$|(?<=\s)|\t)/;

/**
 * Cuts Markdown where its parts mean the same apart as together: so a long text that grows at its end is not read from
 * the beginning each time. Where that is not certain, it does not cut.
 */
export function splitBlocks(markdown: string): string[] {
  if (REACHES_FAR.test(markdown)) return [markdown];
  const lines = markdown.split(/\r?\n|\r/);
  const blocks: string[] = [];
  let start = 0;
  let fence = '';
  let inList = false;
  /** How far the content of the list item at the margin is indented, while that item is certainly open. */
  let indented: number | undefined;

  for (const [index, line] of lines.entries()) {
    if (fence) {
      if (closesFence(line, fence)) fence = '';
      continue;
    }
    if (!line.trim()) continue;
    const item = LIST_ITEM.exec(line);
    const atMargin = /^\S/.test(line);
    if (atMargin && index > start && !lines[index - 1]!.trim() && !(item && inList)) {
      blocks.push(lines.slice(start, index).join('\n'));
      start = index;
      inList = false;
    }
    if (item) {
      inList = true;
      indented = contentOffset(item);
      continue;
    }
    if (atMargin) indented = undefined;
    const [, indent = '', marks] = FENCE.exec(line) ?? [];
    if (!marks || (indented !== undefined && indent.length >= indented)) continue;
    // Whether this fence belongs to the list above depends on more than is known here.
    if (inList && indent) break;
    fence = marks;
  }
  return [...blocks, lines.slice(start).join('\n')];
}

const closesFence = (line: string, fence: string): boolean =>
  /^ {0,3}\S/.test(line) && line.trim().length >= fence.length && !line.trim().replaceAll(fence[0]!, '');

/** Nothing where a tab stands, whose width depends on its place. */
function contentOffset([whole, marker = '', spaces = '']: RegExpExecArray): number | undefined {
  if (whole.includes('\t')) return undefined;
  return marker.length + (spaces.length >= 1 && spaces.length <= 4 ? spaces.length : 1);
}
