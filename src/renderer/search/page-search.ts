import { effect, type Signal, signal, untracked } from '@angular/core';
import type { SearchHit } from '@corvelane/protocol';
import { inBackground, turns } from '../app/engine/connection/reads.ts';

const PAUSE_MS = 120;

/** The engine's finds for what is typed, asked for in each pause. The last ones stay until newer ones are there. */
export function pageSearch(
  query: Signal<string>,
  search: (query: string) => Promise<SearchHit[]>,
): Signal<SearchHit[]> {
  const hits = signal<SearchHit[]>([]);
  const turn = turns();
  effect((onCleanup) => {
    const wanted = query();
    const isNewest = turn();
    if (!wanted.trim()) return untracked(() => hits.set([]));
    const timer = setTimeout(() => {
      const found = search(wanted).then((answer) => {
        if (isNewest()) hits.set(answer);
      });
      inBackground('A search', found);
    }, PAUSE_MS);
    onCleanup(() => clearTimeout(timer));
  });
  return hits.asReadonly();
}
