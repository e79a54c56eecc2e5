import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const quoteAndCodeLines = (_context: EditorContext): Extension => [];
