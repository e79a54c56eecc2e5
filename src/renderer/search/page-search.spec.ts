import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { pageSearch } from './page-search.ts';

test('a question is given up as soon as somebody types on', async () => {
  const query = signal('pl');
  const asked: { wanted: string; outdated: AbortSignal }[] = [];
  const found = TestBed.runInInjectionContext(() =>
    pageSearch(query, async (wanted, outdated) => {
      asked.push({ wanted, outdated });
      if (wanted === 'pl') await new Promise((_, reject) => outdated.addEventListener('abort', reject));
      return [{ path: 'Plan.md', title: 'Plan', snippet: '', score: 1 }];
    }),
  );
  TestBed.tick();
  await vi.waitFor(() => expect(asked).toHaveLength(1), 20_000);
  query.set('plan');
  TestBed.tick();
  expect(asked[0]!.outdated.aborted).toBe(true);
  await vi.waitFor(() => expect(found.hits()).toMatchObject([{ title: 'Plan' }]), 20_000);
  expect([asked.length, found.problem()]).toEqual([2, null]);
});
