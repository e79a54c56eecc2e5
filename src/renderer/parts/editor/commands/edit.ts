import {
  type ChangeSpec,
  EditorSelection,
  type EditorState,
  type SelectionRange,
  type TransactionSpec,
} from '@codemirror/state';
import type { Span } from './inline-formats.ts';

/** What a command would do to a text; null when there is nothing for it to do. */
export type Edit = (state: EditorState) => TransactionSpec | null;

export interface EditOfRange {
  readonly changes?: ChangeSpec;
  /** The text that is selected afterwards, where it stands before the changes. */
  readonly selected?: Span;
  /** Where the cursor goes in the changed text. */
  readonly cursor?: number;
}

/** An edit made for each range of the selection alike. */
export const editRanges =
  (edit: (state: EditorState, range: SelectionRange) => EditOfRange): Edit =>
  (state) => {
    const spec = state.changeByRange((range) => {
      const { changes: changed = [], selected = range, cursor } = edit(state, range);
      const changes = state.changes(changed);
      if (cursor !== undefined) return { changes, range: EditorSelection.cursor(cursor) };
      const from = changes.mapPos(selected.from, 1);
      const to = Math.max(from, changes.mapPos(selected.to, -1));
      return {
        changes,
        range: range.anchor > range.head ? EditorSelection.range(to, from) : EditorSelection.range(from, to),
      };
    });
    return spec.changes.empty && spec.selection.eq(state.selection) ? null : spec;
  };
