import { expect, test, vi } from 'vitest';
import { pathNotices } from './path-notices.ts';

test.each([
  [['A'], 'Links in "A" still point to the old name.'],
  [['A', 'B'], 'Links in 2 pages still point to the old name: A and B.'],
  [['A', 'B', 'C', 'D', 'E'], 'Links in 5 pages still point to the old name: A, B, C, and 2 more.'],
])('links left behind in %o', (names, sentence) => {
  const toast = { show: vi.fn(), error: vi.fn(), success: vi.fn(), info: vi.fn() };
  const { reportLinksLeftBehind, warnIfLinksCannotReach } = pathNotices(toast);
  reportLinksLeftBehind(names.map((name) => ({ path: `Notes/${name}.md`, code: 'x' })));
  reportLinksLeftBehind([]);
  warnIfLinksCannotReach('team:Agents/Q1 #draft.md');
  expect([toast.error.mock.calls, toast.info.mock.calls]).toEqual([[[sentence]], []]);
});
