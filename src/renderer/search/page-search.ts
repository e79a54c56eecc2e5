import { effect, type Signal, signal, untracked } from '@angular/core';
import type { SearchHit } from '@corvelane/protocol';
import { turns } from '../app/engine/connection/reads.ts';
import { errorSentence } from '../app/failure-sentences.ts';

const PAUSE_MS = 120;

/** The engine's finds for what is typed, asked for in each pause. The last ones stay until newer ones are there. */
export function pageSearch(
  query: Signal<string>,
  search: (query: string) => Promise<SearchHit[]>,
): { hits: Signal<SearchHit[]>; problem: Signal<string | null> } {
  const hits = signal<SearchHit[]>([]);
  const problem = signal<string | null>(null);
  const show = (found: SearchHit[], sentence: string | null = null): void => {
    hits.set(found);
    problem.set(sentence);
  };
  const turn = turns();
  effect((onCleanup) => {
    const wanted = query();
    const isNewest = turn();
    if (!wanted.trim()) return untracked(() => show([]));
    const timer = setTimeout(() => {
      search(wanted).then(
        (answer) => isNewest() && show(answer),
        (error: unknown) => isNewest() && show([], errorSentence(error)),
      );
    }, PAUSE_MS);
    onCleanup(() => clearTimeout(timer));
  });
  return { hits, problem };
}
