/*
 * Builds a completion source that answers null, so it offers no completions.
 */
import type { CompletionSource } from '@codemirror/autocomplete';
import type { EditorContext } from '../options.ts';

export const snippetCompletion =
  (_context: EditorContext): CompletionSource =>
  () =>
    null;
