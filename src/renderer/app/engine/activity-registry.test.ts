import { expect, test } from 'vitest';
import { activityRegistry } from './activity-registry.ts';
import { searchIndexing } from './search-indexing.ts';

test('work under way is held once, until it ends', () => {
  const activity = activityRegistry();
  activity.begin({ kind: 'agent', id: '1', label: 'old' });
  activity.begin({ kind: 'plugin', id: '1', label: 'p', ownerId: 'weather' });
  activity.begin({ kind: 'agent', id: '1', label: 'new', startedAt: 5 });
  expect(activity.entries()).toMatchObject([{ label: 'p' }, { label: 'new', startedAt: 5 }]);
  const before = activity.entries();
  activity.end('agent', 'absent');
  expect(activity.entries()).toBe(before);
  activity.end('plugin', '1');
  expect(activity.count()).toBe(1);
});

test('every pass over the pages shows its progress', () => {
  const activity = activityRegistry();
  const { 'search.indexing': onSearchIndexing } = searchIndexing(activity).hears;
  const pass = { type: 'search.indexing', done: 1, total: 9, failed: 0, finished: false } as const;
  for (let passes = 0; passes < 2; passes++) {
    onSearchIndexing(pass);
    onSearchIndexing({ ...pass, done: 2, failed: 1 });
    expect(activity.entries()).toMatchObject([{ label: 'Indexing 2 of 9 pages for search', detail: '1 failed' }]);
    onSearchIndexing({ ...pass, finished: true });
    expect(activity.count()).toBe(0);
  }
});
