import type { CompletionSource } from '@codemirror/autocomplete';
import type { EditorContext } from '../options.ts';

export const pageLinkCompletion =
  (_context: EditorContext): CompletionSource =>
  () =>
    null;
