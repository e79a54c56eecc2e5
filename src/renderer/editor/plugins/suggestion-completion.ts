/*
 * Gives a completion source without results: each query gets null, whatever the context.
 */
import type { CompletionSource } from '@codemirror/autocomplete';
import type { EditorContext } from '../options.ts';

export const suggestionCompletion =
  (_context: EditorContext): CompletionSource =>
  () =>
    null;
