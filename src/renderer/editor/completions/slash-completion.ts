import type { CompletionSource } from '@codemirror/autocomplete';
import type { EditorContext } from '../options.ts';

export const slashCompletion =
  (_context: EditorContext): CompletionSource =>
  () =>
    null;
