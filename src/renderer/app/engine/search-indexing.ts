import type { EngineEvent } from '@corvelane/protocol';
import type { ActivityRegistry } from './activity-registry.ts';

type Indexing = Extract<EngineEvent, { type: 'search.indexing' }>;

/** Shows in the list of background work how far the search by meaning has come. */
export function searchIndexing(activity: ActivityRegistry) {
  const id = 'semantic-backfill';
  let shown = false;
  return {
    onSearchIndexing: ({ done, total, failed, finished }: Indexing): void => {
      const label = `Indexing ${done} of ${total} pages for search`;
      const detail = failed > 0 ? `${failed} failed` : undefined;
      if (finished) activity.end('index', id);
      else if (shown) activity.update('index', id, { label, detail });
      else activity.begin({ kind: 'index', id, label, detail });
      shown = !finished;
    },
  };
}
