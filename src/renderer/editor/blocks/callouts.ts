import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const callouts = (_context: EditorContext): Extension => [];
