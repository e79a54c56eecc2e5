import type { ActivityRegistry } from './activity-registry.ts';
import type { Concern } from './concerns.ts';

/** Hundreds of pages may be done in a second, and drawing each figure would keep the window busy all the while. */
const PAUSE_MS = 1000;

/** Shows in the list of background work how far the search by meaning has come. */
export function searchIndexing(activity: ActivityRegistry) {
  const id = 'semantic-backfill';
  let shownAt: number | null = null;
  return {
    offers: {},
    hears: {
      'search.indexing': ({ done, total, failed, finished }) => {
        const now = Date.now();
        if (finished) {
          activity.end('index', id);
          shownAt = null;
          return;
        }
        if (shownAt !== null && now - shownAt < PAUSE_MS) return;
        const label = `Indexing ${done} of ${total} pages for search`;
        const detail = failed > 0 ? `${failed} failed` : undefined;
        if (shownAt === null) activity.begin({ kind: 'index', id, label, detail });
        else activity.update('index', id, { label, detail });
        shownAt = now;
      },
    },
  } satisfies Concern<object>;
}
