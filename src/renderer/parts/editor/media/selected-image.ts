import type { EditorState } from '@codemirror/state';
import { findImages, type ImageMatch } from './picture-syntax.ts';

export const imageAt = (state: EditorState, position: number): ImageMatch | undefined =>
  findImages(state, { from: position, to: position + 1 }).find(({ from }) => from === position);

/** A picture is selected when nothing else is. */
export function selectedImage(state: EditorState): ImageMatch | undefined {
  const { from, to, empty } = state.selection.main;
  if (empty || state.readOnly || state.sliceDoc(from, from + 2) !== '![') return undefined;
  const image = imageAt(state, from);
  return image?.to === to ? image : undefined;
}
