import { type EditorState, StateField, type Transaction } from '@codemirror/state';

export interface MathRange {
  readonly from: number;
  readonly to: number;
  readonly texStart: number;
  readonly tex: string;
  /** A formula with a line of its own, between two "$$". */
  readonly display: boolean;
}

const DISPLAY = /\$\$([^$]+)\$\$/g;
const INLINE = /\$([^\s$](?:[^$\n]*?[^\s$])?)\$/g;
/** Beside one of these, a dollar sign is an amount or a name. */
const WORD = /[A-Za-z0-9_$]/;

/** The formulas of a text that begins at a position of its page. */
export function findMath(text: string, offset = 0): readonly MathRange[] {
  if (!text.includes('$')) return [];
  const found: MathRange[] = [];
  for (const { index, 0: whole, 1: inner = '' } of text.matchAll(DISPLAY)) {
    const from = offset + index;
    const texStart = from + 2 + inner.length - inner.trimStart().length;
    found.push({ from, to: from + whole.length, texStart, tex: inner.trim(), display: true });
  }
  const blocks = [...found];
  for (const { index, 0: whole, 1: tex = '' } of text.matchAll(INLINE)) {
    const from = offset + index;
    const to = from + whole.length;
    const beside = (text[index - 1] ?? '') + (text[index + whole.length] ?? '');
    if (WORD.test(beside) || blocks.some((block) => from >= block.from && from < block.to)) continue;
    found.push({ from, to, texStart: from + 1, tex, display: false });
  }
  return found.sort((a, b) => a.from - b.from);
}

interface PageMath {
  readonly ranges: readonly MathRange[];
  /** Formulas beside the typed text may have changed too. */
  readonly anew: boolean;
}

const pageMath = StateField.define<PageMath>({
  create: ({ doc }) => ({ ranges: findMath(doc.toString()), anew: true }),
  update(before, transaction) {
    if (!transaction.docChanged) return before.anew ? { ranges: before.ranges, anew: false } : before;
    return after(before.ranges, transaction);
  },
});

/**
 * Dollar signs pair anew only when one comes, goes or gets another neighbour, so only then the whole text is read.
 * Otherwise it is the lines that changed, with the formulas that reach into them.
 */
function after(before: readonly MathRange[], { startState, newDoc, changes }: Transaction): PageMath {
  let from = newDoc.length;
  let to = 0;
  let dollars = false;
  changes.iterChanges((fromA, toA, fromB, toB, inserted) => {
    const beside = newDoc.sliceString(fromB - 1, fromB) + newDoc.sliceString(toB, toB + 1);
    dollars ||= (startState.sliceDoc(fromA, toA) + inserted.toString() + beside).includes('$');
    from = Math.min(from, newDoc.lineAt(fromB).from);
    to = Math.max(to, newDoc.lineAt(toB).to);
  });
  if (dollars) return { ranges: findMath(newDoc.toString()), anew: true };
  if (!before.length && !newDoc.sliceString(from, to).includes('$')) return { ranges: before, anew: false };

  const moved = before.map((range): MathRange => {
    const start = changes.mapPos(range.from, 1);
    const texStart = start + range.texStart - range.from;
    return { ...range, from: start, to: changes.mapPos(range.to, -1), texStart };
  });
  // A formula may end on the line where the next one begins, so each line more may bring one more formula.
  for (const range of moved) if (range.from <= to && range.to >= from) to = Math.max(to, newDoc.lineAt(range.to).to);
  for (const range of moved.toReversed())
    if (range.to >= from && range.from <= to) from = Math.min(from, newDoc.lineAt(range.from).from);
  const found = findMath(newDoc.sliceString(from, to), from);
  const touched = found.some(({ display }) => display);
  const ranges = [...moved.filter((range) => range.to < from), ...found, ...moved.filter((range) => range.from > to)];
  return { ranges, anew: touched };
}

export const mathTracking = pageMath;

export const mathOf = (state: EditorState): readonly MathRange[] => state.field(pageMath, false)?.ranges ?? [];

/** Whether formulas changed outside of the blocks that the parser went over. */
export const hasNewMath = ({ state }: Transaction): boolean => state.field(pageMath).anew;

/** The formulas that touch a stretch of the page. */
export function mathBetween(state: EditorState, from: number, to: number): readonly MathRange[] {
  const ranges = mathOf(state);
  let low = 0;
  for (let high = ranges.length; low < high;) {
    const middle = (low + high) >> 1;
    if (ranges[middle]!.to < from) low = middle + 1;
    else high = middle;
  }
  let end = low;
  while (end < ranges.length && ranges[end]!.from <= to) end++;
  return ranges.slice(low, end);
}
