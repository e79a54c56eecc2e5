import type { CompletionSource } from '@codemirror/autocomplete';
import { insertSnippet } from '../completions/insert-snippet.ts';
import type { EditorContext } from '../options.ts';

/** Offers the snippets of plugins for their triggers. */
export const snippetCompletion =
  ({ currentPluginExtensions }: Pick<EditorContext, 'currentPluginExtensions'>): CompletionSource =>
  (request) => {
    const typed = request.matchBefore(/\S+$/);
    if (!typed) return null;
    const { text, from } = typed;
    const options = currentPluginExtensions()
      .snippets.filter(({ trigger }) => trigger === text || (text.length > 1 && trigger.startsWith(text)))
      .map(({ trigger: label, snippet, detail }) => ({
        label,
        ...(detail && { detail }),
        type: 'plugin-snippet',
        apply: (view: Parameters<typeof insertSnippet>[0], _option: unknown, start: number, end: number) =>
          insertSnippet(view, start, end, snippet),
      }));
    return options.length ? { from, options, filter: false } : null;
  };
