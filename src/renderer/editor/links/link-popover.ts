import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const linkPopover = (_context: EditorContext): Extension => [];
