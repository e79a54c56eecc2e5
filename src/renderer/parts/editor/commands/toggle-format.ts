import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { type Edit, type EditOfRange, editRanges } from './edit.ts';
import {
  ancestors,
  enclosing,
  type InlineFormat,
  MARKS,
  segments,
  type Span,
  takesFormat,
  textOf,
  withoutFormat,
  wrap,
} from './inline-formats.ts';

/** Gives a format to the selected text, or takes it away where all of it has the format. */
export const toggleFormat = (format: InlineFormat): Edit =>
  editRanges((state, range) =>
    range.empty ? toggleAtCursor(state, format, range.head) : toggleText(state, format, range),
  );

function toggleText(state: EditorState, format: InlineFormat, range: Span): EditOfRange {
  const parts = segments(state, range);
  const around = parts.map((part) => enclosing(state, format, part));
  const bare = parts.filter((_, index) => !around[index]);
  return {
    changes: bare.length ? bare.map((part) => wrap(state, format, part)) : withoutFormat(around),
    selected: textOf(state, parts),
  };
}

function toggleAtCursor(state: EditorState, format: InlineFormat, at: number): EditOfRange {
  const mark = MARKS[format];
  const { length } = mark;
  if (state.sliceDoc(at - length, at) === mark && state.sliceDoc(at, at + length) === mark)
    return { changes: { from: at - length, to: at + length } };
  if (!takesFormat(state, { from: at, to: at })) return {};

  const around = enclosing(state, format, { from: at, to: at });
  if (around?.open.to === at) return {};
  if (around?.close.from === at) return { cursor: around.close.to };
  if (around) return { changes: withoutFormat([around]) };

  const target = targetAt(state, at);
  if (!target) return { changes: { from: at, insert: mark + mark }, cursor: at + length };
  const changes = state.changes(wrap(state, format, target));
  return { changes, cursor: changes.mapPos(at, at === target.to ? -1 : 1) };
}

/** What somebody means who has the cursor in it and selects nothing. */
function targetAt(state: EditorState, at: number): Span | null {
  const nodes = [
    ...ancestors(syntaxTree(state).resolveInner(at, -1)),
    ...ancestors(syntaxTree(state).resolveInner(at, 1)),
  ];
  const wikiLink = nodes.find(({ name }) => name === 'WikiLink');
  if (wikiLink) return wikiLink;
  const url = nodes.find(({ name }) => name === 'URL');
  const link = url?.parent && ['Link', 'Autolink'].includes(url.parent.name) ? url.parent : url;
  return link ?? state.wordAt(at);
}
