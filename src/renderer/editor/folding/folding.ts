import type { EditorState, Extension } from '@codemirror/state';
import type { EditorView, KeyBinding } from '@codemirror/view';

export const foldingSupport = (_kinds: { headings: boolean; lists: boolean }): Extension => [];

export const FOLD_KEYMAP: readonly KeyBinding[] = [];

/** The lines, counted from 1, that start a folded heading or list item. */
export const foldedLines = (_state: EditorState): readonly number[] => [];

export function foldLines(_view: EditorView, _lines: readonly number[]): void {}
