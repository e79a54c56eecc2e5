/*
 * An empty extension, whatever context it is given; the editor's behaviour stays unchanged.
 */
import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const paste = (_context: EditorContext): Extension => [];
