import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import type { ChangeSpec, EditorState, Line } from '@codemirror/state';
import { leadingHighlightColor } from '@corvelane/protocol/model/pages/highlights';
import type { SyntaxNode, Tree } from '@lezer/common';
import { calloutHeader } from '../../../app/markdown/callout-header.ts';

/** The formats that stand between two marks, by the name of their node. */
export const MARKS = {
  StrongEmphasis: '**',
  Emphasis: '*',
  Strikethrough: '~~',
  Highlight: '==',
  InlineCode: '`',
} as const;
export type InlineFormat = keyof typeof MARKS;

export interface Span {
  readonly from: number;
  readonly to: number;
}

/** A formatted text with its marks; a highlight's colour is part of its opening mark. */
export interface Formatted extends Span {
  readonly open: Span;
  readonly close: Span;
}

const BLOCK_MARKS = new Set(['HeaderMark', 'ListMark', 'QuoteMark', 'TaskMarker']);
const UNFORMATTED = new Set([
  'FencedCode',
  'CodeBlock',
  'HTMLBlock',
  'CommentBlock',
  'ProcessingInstructionBlock',
  'HorizontalRule',
  'LinkReference',
  'Table',
]);

const PARSE_MS = 100;
/** The tree as far as a position at least, also where nobody has been yet. */
export const treeUpTo = (state: EditorState, position: number): Tree =>
  ensureSyntaxTree(state, position, PARSE_MS) ?? syntaxTree(state);

export function* ancestors(start: SyntaxNode | null): Generator<SyntaxNode> {
  for (let node = start; node; node = node.parent) yield node;
}

export function formatted(state: EditorState, node: SyntaxNode): Formatted | null {
  const { firstChild: open, lastChild: close, from, to } = node;
  if (!(node.name in MARKS) || !open || !close || open.from === close.from) return null;
  const color = node.name === 'Highlight' ? leadingHighlightColor(state.sliceDoc(open.to, open.to + 2)) : undefined;
  return { from, to, open: { from: open.from, to: open.to + (color?.length ?? 0) }, close };
}

/** Whether marks would be marks at a place, and not text, code or the end of a block. */
export function takesFormat(state: EditorState, { from, to }: Span): boolean {
  const tree = treeUpTo(state, to);
  const cell = [...ancestors(tree.resolveInner(from, from === to ? -1 : 1))].find(({ name }) => name === 'TableCell');
  if (cell) return to <= cell.to;
  const sides = from === to ? ([-1, 1] as const) : ([1] as const);
  return sides.every((side) =>
    [...ancestors(tree.resolveInner(from, side))].every(({ name }) => !UNFORMATTED.has(name)),
  );
}

/**
 * The text of each line in a range that can be formatted: what makes the line a heading or an item stays outside, as do
 * the blanks at the ends.
 */
export function segments(state: EditorState, { from, to }: Span): readonly Span[] {
  const text = state.sliceDoc(from, to);
  const range = text.trim() ? { from: to - text.trimStart().length, to: from + text.trimEnd().length } : { from, to };
  return linesOf(state, range)
    .map((line) => segment(state, line, range))
    .filter((span) => span.from < span.to && takesFormat(state, span));
}

export function linesOf({ doc }: EditorState, { from, to }: Span): readonly Line[] {
  const first = doc.lineAt(from).number;
  return Array.from({ length: doc.lineAt(to).number - first + 1 }, (_, index) => doc.line(first + index));
}

function segment(state: EditorState, line: Line, range: Span): Span {
  const tree = treeUpTo(state, line.to);
  const end = Math.min(range.to, line.from + line.text.trimEnd().length);
  let start = Math.max(range.from, line.from + (calloutHeader(line.text)?.length ?? 0));
  for (let before = -1; before < start && start < end;) {
    before = start;
    const text = line.text.slice(start - line.from);
    start += text.length - text.trimStart().length;
    const mark = tree.resolveInner(start, 1);
    if (BLOCK_MARKS.has(mark.name) && mark.from === start) start = mark.to;
  }
  return { from: start, to: end };
}

/** The text of a format that a range lies in, whether or not the range takes in marks at its ends. */
export function enclosing(state: EditorState, format: InlineFormat, range: Span): Formatted | null {
  const { from, to } = withoutMarks(state, range);
  const start = treeUpTo(state, to).resolveInner(from, from === to ? 0 : 1);
  const node = [...ancestors(start)].find(({ name, to: end }) => name === format && end >= to);
  return node ? formatted(state, node) : null;
}

/** Narrows a range past the marks at its ends, so that it covers text. */
function withoutMarks(state: EditorState, { from, to }: Span): Span {
  const tree = treeUpTo(state, to);
  while (from < to) {
    const opened = [...ancestors(tree.resolveInner(from, 1))].map((node) => formatted(state, node));
    const next = opened.find((span) => span && span.open.from <= from && span.open.to > from)?.open.to;
    if (next === undefined || next > to) break;
    from = next;
  }
  while (from < to) {
    const closed = [...ancestors(tree.resolveInner(to, -1))].map((node) => formatted(state, node));
    const next = closed.find((span) => span && span.close.to >= to && span.close.from < to)?.close.from;
    if (next === undefined || next < from) break;
    to = next;
  }
  return { from, to };
}

/** From the first to the last of several texts, without marks at the ends; nothing when there are none. */
export const textOf = (state: EditorState, spans: readonly Span[]): Span | undefined =>
  spans.length ? withoutMarks(state, { from: spans[0]!.from, to: spans.at(-1)!.to }) : undefined;

/** Takes the marks of each text away. The same one may be given more than once. */
export function withoutFormat(texts: readonly (Formatted | null)[]): ChangeSpec[] {
  const once = new Map(texts.filter((text) => text !== null).map((text) => [text.from, text]));
  return [...once.values()].flatMap(({ open, close }) => [open, close]);
}

/** Formats a text. What has the format already around it or beside it becomes one with it. */
export function wrap(state: EditorState, format: InlineFormat, span: Span, open: string = MARKS[format]): ChangeSpec {
  const { from, to } = span;
  const joined: Formatted[] = [];
  treeUpTo(state, to).iterate({
    from,
    to,
    enter: ({ name, node }) => {
      const found = name === format ? formatted(state, node) : null;
      if (found) joined.push(found);
    },
  });
  return [
    ...withoutFormat(joined),
    { from: Math.min(from, ...joined.map((other) => other.from)), insert: open },
    { from: Math.max(to, ...joined.map((other) => other.to)), insert: MARKS[format] },
  ];
}
