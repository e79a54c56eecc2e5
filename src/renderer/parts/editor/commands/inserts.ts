import { EditorSelection, type EditorState } from '@codemirror/state';
import type { Edit } from './edit.ts';

const FENCE = '```';

export const insertCodeBlock: Edit = (state) => {
  const { from, to } = state.selection.main;
  const text = state.sliceDoc(from, to);
  const before = state.sliceDoc(state.doc.lineAt(from).from, from).trim() ? '\n' : '';
  const longest = Math.max(0, ...[...text.matchAll(/`{3,}/g)].map(([run]) => run.length));
  const fence = longest ? '`'.repeat(longest + 1) : FENCE;
  return {
    changes: { from, to, insert: `${before}${fence}\n${text && `${text}\n`}${fence}\n` },
    selection: EditorSelection.cursor(from + before.length + fence.length + 1),
  };
};

export const insertRule: Edit = (state) => {
  const { to } = state.doc.lineAt(state.selection.main.head);
  const insert = '\n\n---\n';
  return { changes: { from: to, insert }, selection: EditorSelection.cursor(to + insert.length) };
};

export const insertLink: Edit = (state) => {
  const { from, to } = state.selection.main;
  const text = state.sliceDoc(from, to) || 'link text';
  const url = from + text.length + 3;
  return {
    changes: { from, to, insert: `[${text}](url)` },
    selection: EditorSelection.range(url, url + 3),
  };
};

export const insertEmbed: Edit = (state) => {
  const { from, to } = state.selection.main;
  return { changes: { from, to, insert: '![[]]' }, selection: EditorSelection.cursor(from + 3) };
};

export const insertCallout = (type: string): Edit => {
  const text = `> [!${type}] `;
  return insertBlock(text, text.length);
};
export const insertMath = insertBlock('$$\n\n$$', 3);
const DIAGRAM = `${FENCE}mermaid\nflowchart TD\n  `;
export const insertDiagram = insertBlock(`${DIAGRAM}\n${FENCE}`, DIAGRAM.length);

/** Puts a block on the cursor's line when that is blank, else below it, with the cursor inside. */
function insertBlock(text: string, cursor: number): Edit {
  return (state) => {
    const { from, gap } = placeForBlock(state);
    const { to, number } = state.doc.lineAt(state.selection.main.head);
    // A line right below would go on with the block.
    const after = number < state.doc.lines && state.doc.line(number + 1).text.trim() ? '\n' : '';
    return {
      changes: { from, to, insert: gap + text + after },
      selection: EditorSelection.cursor(from + gap.length + cursor),
    };
  };
}

/** Where a block goes: in place of the cursor's line when that is blank, else after it. */
export function placeForBlock({ doc, selection }: EditorState): { readonly from: number; readonly gap: string } {
  const { from, to, text } = doc.lineAt(selection.main.head);
  return text.trim() ? { from: to, gap: '\n\n' } : { from, gap: '' };
}
