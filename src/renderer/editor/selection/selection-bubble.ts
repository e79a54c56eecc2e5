/*
 * Contributes no behaviour to the editor; the context it takes is not used.
 */
import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const selectionBubble = (_context: EditorContext): Extension => [];
