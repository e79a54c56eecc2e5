/*
 * Adds nothing to the editor: the context goes unread and the extension is empty.
 */
import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const fileDrop = (_context: EditorContext): Extension => [];
