/*
 * Pins the text that `standingContext` builds. One test compares the whole text for a small
 * project, and the others change a part of the shared fixture through spreads, so that no test
 * affects another. They cover the parts that may be left out, the warnings near the guard and the
 * cut in long lists of files.
 */
import { expect, test } from 'vitest';
import { type Standing, standingContext } from './standing-context.ts';

const standing: Standing = {
  role: 'thread',
  project: { name: 'Orchard', folder: 'Projects/Orchard', goal: 'Plant trees', context: ['Brief.md'] },
  items: [
    { text: 'A plan', status: 'done', evidence: { text: 'It is there.', paths: ['a.md', 'b.md'] } },
    { text: 'Trees', status: 'open' },
  ],
  inventory: [{ path: 'Projects/Orchard/a.md', modifiedAt: '2026-01-01T00:00:00.000Z' }],
  notes: [],
  threads: [{ threadId: 't1', title: 'Plan', agentName: 'Scout', state: 'done', result: 'Planned.' }],
  budget: { spendUsd: 3.1, capUsd: 25, threadsSinceTick: 1, stuckThreads: 3 },
  saidSince: ['Hurry\nup', 'Please'],
};

// The whole string is compared, so the order of the parts, the blank lines between them, the
// placeholder for missing notes and the two decimals of 3.10 are all fixed here.
test('everybody who works for a project is told where it stands', () => {
  expect(standingContext(standing)).toBe(`## This project: Orchard

Folder: Projects/Orchard

### Goal
Plant trees

### Context to read first
- Brief.md

### Definition of done
- [x] A plan
  shown by: It is there. (a.md, b.md)
- [ ] Trees

### Notes
(empty)

### Files in the folder
- Projects/Orchard/a.md (modified 2026-01-01T00:00:00.000Z)

### Threads
- Plan (Scout, done, id t1) — Planned.

### What the person said since the last thread started
> Hurry
up

> Please

### Budget
Spent $3.10 of $25.00 this month. 1 thread finished since anything was ticked.`);
  // The fixture's thread is still in this input, so its heading is missing because of the role
  // alone. The goal, the context and the person's words are missing because they are empty.
  const empty = { ...standing, role: 'review', items: [], saidSince: [] } as const;
  const text = standingContext({ ...empty, project: { ...standing.project, goal: '', context: [] } });
  expect(text).toContain('### Definition of done\n(nothing yet)');
  for (const left of ['### Goal', '### Context', '### Threads', '### What']) expect(text).not.toContain(left);
});

// Each row holds the threads since the last tick, the guard and the expected ending. In the last
// row a guard of 1 warns at once, as the very first thread would reach it.
test.each([
  [1, 3, '1 thread finished since anything was ticked.'],
  [2, 3, ' One more thread without a tick reaches the guard of 3: ask the person before starting another.'],
  [3, 3, ' The guard of 3 is reached: no new thread starts until the person speaks.'],
  [0, 1, ' One more thread without a tick reaches the guard of 1: ask the person before starting another.'],
])('after %i threads without a tick and a guard of %i', (threadsSinceTick, stuckThreads, end) => {
  const budget = { ...standing.budget, threadsSinceTick, stuckThreads };
  // Checking the end is enough because the budget comes last. It also shows that the first row
  // gets no warning after its count.
  expect(standingContext({ ...standing, budget }).endsWith(end)).toBe(true);
});

test('of a folder with thousands of files those that changed last are named', () => {
  // A higher number means a later change, so f1999.md is the newest and must be among the 500 that
  // are named.
  const inventory = Array.from({ length: 2000 }, (_, n) => ({
    path: `f${n}.md`,
    modifiedAt: new Date(n * 1000).toISOString(),
  }));
  const lines = standingContext({ ...standing, inventory }).split('\n');
  expect(lines.filter((line) => line.startsWith('- f'))).toHaveLength(500);
  expect(lines).toContain('(and 1500 that changed longer ago)');
  expect(lines.some((line) => line.startsWith('- f1999.md'))).toBe(true);
});
