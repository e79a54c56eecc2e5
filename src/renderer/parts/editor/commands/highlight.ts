import type { EditorState, SelectionRange } from '@codemirror/state';
import { highlightColorEmoji, type HighlightColor } from '@corvelane/protocol/model/pages/highlights';
import { type Edit, editRanges } from './edit.ts';
import {
  enclosing,
  type Formatted,
  MARKS,
  segments,
  type Span,
  takesFormat,
  textOf,
  withoutFormat,
  wrap,
} from './inline-formats.ts';
import { toggleFormat } from './toggle-format.ts';

const partsOf = (state: EditorState, range: SelectionRange): readonly Span[] =>
  range.empty ? [range] : segments(state, range);

const highlightsIn = (state: EditorState, range: SelectionRange): readonly Formatted[] =>
  partsOf(state, range)
    .map((part) => enclosing(state, 'Highlight', part))
    .filter((highlight) => highlight !== null);

export const removeHighlights: Edit = editRanges((state, range) => ({
  changes: withoutFormat(highlightsIn(state, range)),
}));

export const toggleHighlight: Edit = (state) =>
  state.selection.ranges.some((range) => highlightsIn(state, range).length)
    ? removeHighlights(state)
    : toggleFormat('Highlight')(state);

/** Highlights the selected text in a colour, or gives its highlights that colour; null stands for the plain one. */
export const highlightIn = (color: HighlightColor | null): Edit => {
  const marker = color ? highlightColorEmoji(color) : '';
  const open = MARKS.Highlight + marker;
  return editRanges((state, range) => {
    const parts = partsOf(state, range);
    const around = highlightsIn(state, range);
    if (range.empty && !around.length) {
      if (!takesFormat(state, range)) return {};
      return { changes: { from: range.from, insert: open + MARKS.Highlight }, cursor: range.from + open.length };
    }
    const recolored = new Map(
      around.map((highlight) => [highlight.from, { ...highlight.open, from: highlight.from + 2, insert: marker }]),
    );
    const bare = parts.filter((part) => !enclosing(state, 'Highlight', part));
    return {
      changes: [...recolored.values(), ...bare.map((part) => wrap(state, 'Highlight', part, open))],
      selected: textOf(state, parts),
    };
  });
};
