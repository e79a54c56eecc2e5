import { effect, type Signal, signal, untracked } from '@angular/core';
import type { SearchHit } from '@corvelane/protocol';
import { errorSentence } from '../app/failure-sentences.ts';

const PAUSE_MS = 120;

/** The engine's finds for what is typed, asked for in each pause. The last ones stay until newer ones are there. */
export function pageSearch(
  query: Signal<string>,
  search: (query: string, signal: AbortSignal) => Promise<SearchHit[]>,
): { hits: Signal<SearchHit[]>; problem: Signal<string | null> } {
  const hits = signal<SearchHit[]>([]);
  const problem = signal<string | null>(null);
  const show = (found: SearchHit[], sentence: string | null = null): void => {
    hits.set(found);
    problem.set(sentence);
  };
  effect((onCleanup) => {
    const wanted = query();
    if (!wanted.trim()) return untracked(() => show([]));
    const outdated = new AbortController();
    const { signal } = outdated;
    const timer = setTimeout(() => {
      search(wanted, signal).then(
        (answer) => signal.aborted || show(answer),
        (error: unknown) => signal.aborted || show([], errorSentence(error)),
      );
    }, PAUSE_MS);
    onCleanup(() => {
      clearTimeout(timer);
      // In a large workspace the newer question would else wait for this one.
      outdated.abort();
    });
  });
  return { hits, problem };
}
