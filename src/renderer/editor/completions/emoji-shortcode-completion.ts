import type { CompletionSource } from '@codemirror/autocomplete';
import type { EditorContext } from '../options.ts';

export const emojiShortcodeCompletion =
  (_context: EditorContext): CompletionSource =>
  () =>
    null;
