import type { EditorState } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';

/** Whether a wiki link follows a "!", which shows what it names in its place. */
export const isEmbedMark = (state: EditorState, { from, prevSibling }: SyntaxNode): boolean =>
  state.sliceDoc(from - 1, from) === '!' && !(prevSibling?.name === 'Escape' && prevSibling.to === from);
