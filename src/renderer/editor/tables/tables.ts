import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const tables = (_context: EditorContext): Extension => [];
