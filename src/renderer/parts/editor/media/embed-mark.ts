import type { EditorState } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import type { Stretch } from '../preview/reparsed.ts';

/** Whether anything may be shown in its place in a stretch. Most text has nothing of the kind and needs no further look. */
export const hasEmbedMark = (state: EditorState, { from, to }: Stretch): boolean =>
  state.sliceDoc(from, to + 1).includes('![');

/** Whether a wiki link follows a "!", which shows what it names in its place. */
export const isEmbedMark = (state: EditorState, { from, prevSibling }: SyntaxNode): boolean =>
  state.sliceDoc(from - 1, from) === '!' && !(prevSibling?.name === 'Escape' && prevSibling.to === from);
