import type { Extension, Range, Text } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';

/** What begins a line without being part of what it says: marks, a number, a task's box, the kind of a callout. */
const LEADING_MARKS = /^(?:[\s>#*+_~=`|-]|\d+[.)]\s|\[[ xX]\]|\[!\w+\])+/;
const FIRST_LETTER = /\p{L}/u;
/** Hebrew, Arabic and their neighbours; then their forms for display, and the scripts of old. */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/** How many lines above are asked where a line has no letter. */
const FAR = 20;

/** Whether a text runs from right to left, as its first letter does; undefined where it has none. */
export function isRightToLeft(text: string): boolean | undefined {
  const [letter] = FIRST_LETTER.exec(text.replace(LEADING_MARKS, '')) ?? [];
  return letter === undefined ? undefined : RIGHT_TO_LEFT.test(letter);
}

/** A line without letters, such as a new one, goes on like the text above it. */
function directionAbove(doc: Text, number: number): boolean {
  for (let above = number - 1; above > 0 && above > number - FAR; above--) {
    const direction = isRightToLeft(doc.line(above).text);
    if (direction !== undefined) return direction;
  }
  return false;
}

const rightToLeft = Decoration.line({ attributes: { dir: 'rtl' } });

function dress({ state: { doc }, visibleRanges }: EditorView): DecorationSet {
  const lines: Range<Decoration>[] = [];
  for (const { from, to } of visibleRanges) {
    let line = doc.lineAt(from);
    let direction = directionAbove(doc, line.number);
    for (; ; line = doc.line(line.number + 1)) {
      direction = isRightToLeft(line.text) ?? direction;
      if (direction && line.from !== lines.at(-1)?.from) lines.push(rightToLeft.range(line.from));
      if (line.to >= to) break;
    }
  }
  return Decoration.set(lines);
}

/** Each line runs in the direction of its own letters. */
export const textDirection: Extension = [
  EditorView.perLineTextDirection.of(true),
  ViewPlugin.define(
    (view) => ({
      decorations: dress(view),
      update({ docChanged, viewportChanged, view: now }: ViewUpdate) {
        if (docChanged || viewportChanged) this.decorations = dress(now);
      },
    }),
    { decorations: (plugin) => plugin.decorations },
  ),
];
