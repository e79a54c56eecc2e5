import type { CompletionSource } from '@codemirror/autocomplete';
import { Mutex } from '@corvelane/protocol/util/mutex';
import type { EditorContext } from '../options.ts';

/** Offers what plugins suggest for the word at the cursor. */
export function suggestionCompletion({
  currentPluginExtensions,
}: Pick<EditorContext, 'currentPluginExtensions'>): CompletionSource {
  const turns = new Mutex();
  return async (request) => {
    const { suggest } = currentPluginExtensions();
    const typed = suggest && request.matchBefore(/\S+$/);
    if (!typed) return null;
    try {
      // Plugins that think longer than a key takes are asked about the newest alone.
      const suggestions = await turns.run(() =>
        request.aborted ? [] : suggest({ prefix: typed.text, cursor: request.pos }),
      );
      if (request.aborted || !suggestions.length) return null;
      const options = suggestions.map(({ label, detail, insert }) => ({
        label,
        ...(detail && { detail }),
        type: 'plugin-suggest',
        apply: insert,
      }));
      return { from: typed.from, options, filter: false };
    } catch (error) {
      console.warn('A plugin could not suggest anything', error);
      return null;
    }
  };
}
