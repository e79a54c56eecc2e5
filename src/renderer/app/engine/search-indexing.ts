import type { ActivityRegistry } from './activity-registry.ts';
import type { Concern } from './concerns.ts';

/** Shows in the list of background work how far the search by meaning has come. */
export function searchIndexing(activity: ActivityRegistry) {
  const id = 'semantic-backfill';
  let shown = false;
  return {
    offers: {},
    hears: {
      'search.indexing': ({ done, total, failed, finished }) => {
        const label = `Indexing ${done} of ${total} pages for search`;
        const detail = failed > 0 ? `${failed} failed` : undefined;
        if (finished) activity.end('index', id);
        else if (shown) activity.update('index', id, { label, detail });
        else activity.begin({ kind: 'index', id, label, detail });
        shown = !finished;
      },
    },
  } satisfies Concern<object>;
}
