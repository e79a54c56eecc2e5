import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const markdownLinks = (_context: EditorContext): Extension => [];
