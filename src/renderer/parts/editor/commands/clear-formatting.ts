import type { ChangeSpec, EditorState, SelectionRange } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { type Edit, editRanges } from './edit.ts';
import { formatted, treeUpTo, withoutFormat } from './inline-formats.ts';

/** Makes plain text of formatted text and headings. Links, lists and quotes say more than how a text looks, and stay. */
export const clearFormatting: Edit = editRanges((state, range) => ({ changes: clear(state, range) }));

function clear(state: EditorState, range: SelectionRange): readonly ChangeSpec[] {
  const { from, to } = range.empty ? state.doc.lineAt(range.head) : range;
  const changes: ChangeSpec[] = [];
  treeUpTo(state, to).iterate({
    from,
    to,
    enter: ({ name, node }) => {
      const touches = node.to === from || node.from === to;
      if (touches && from < to) return;
      if (/^(?:ATX|Setext)Heading/.test(name)) changes.push(headingMark(state, node));
      else changes.push(withoutFormat([formatted(state, node)]));
    },
  });
  return changes;
}

/** What makes a line a heading: its opening mark with the blanks after it, or the line drawn below it. */
export function headingMark({ doc }: EditorState, heading: SyntaxNode): ChangeSpec {
  if (heading.name.startsWith('ATX')) {
    const { from, to } = heading.firstChild!;
    const line = doc.lineAt(from);
    return { from, to: to + /^[ \t]*/.exec(line.text.slice(to - line.from))![0].length };
  }
  return { from: doc.lineAt(heading.lastChild!.from).from - 1, to: heading.lastChild!.to };
}
