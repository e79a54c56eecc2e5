import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const pageEmbeds = (_context: EditorContext): Extension => [];
