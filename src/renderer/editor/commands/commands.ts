import type { EditorState } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { HighlightColor } from '@corvelane/protocol';

/** Runs the formatting command of a key; an unknown key does nothing. Answers whether anything was done. */
export const runCommand = (_view: EditorView, _key: string): boolean => false;

/** The formats at the cursor, by their keys. */
export const activeFormats = (_state: EditorState): ReadonlySet<string> => new Set();

/** Null stands for the plain colour. */
export const setHighlight = (_view: EditorView, _color: HighlightColor | null): boolean => false;

export const removeHighlight = (_view: EditorView): boolean => false;
