/*
 * An empty extension: the context has no effect and the editor gains nothing.
 */
import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';

export const headingAnchors = (_context: EditorContext): Extension => [];
