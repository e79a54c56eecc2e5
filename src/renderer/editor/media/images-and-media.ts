import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const imagesAndMedia = (_context: EditorContext): Extension => [];
