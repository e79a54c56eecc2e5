import type { CompletionSource } from '@codemirror/autocomplete';

/**
 * Asks a source again with each key, also while its answer is on its way. An answer to less than what is typed by now would
 * otherwise count as the last word, and nothing would be offered before the next key.
 */
export const afterEachKey =
  (source: CompletionSource): CompletionSource =>
  (request) => {
    request.addEventListener('abort', () => {}, { onDocChange: true });
    return source(request);
  };
