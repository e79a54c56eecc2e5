import type { Persona, TaskStatus } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { agentResult, groupResults, pageExcerpt, pageResult, snippetParts, taskResult } from './results.ts';

const page = (path: string) => pageResult({ path, title: path, snippet: '', score: 1 }, 'canvas');
const results = [
  ...Array.from({ length: 20 }, (_, index) => page(`${index}.md`)),
  agentResult({ id: 'agt_a', name: 'Quill' } as Persona),
  taskResult({ id: 'tsk_a', name: 'Answer', schedule: '0 17 * * *' } as TaskStatus, 'Manual step'),
];
const counts = (tab: 'all' | 'page' | 'task') =>
  groupResults(results, tab).map((group) => `${group.label} ${group.results.length}`);

test('a tab lists all of its kind, and the first one some of each', () => {
  expect(counts('all')).toEqual(['Pages 6', 'Agents 1', 'Tasks 1']);
  expect(counts('page')).toEqual(['Pages 20']);
  expect(groupResults(results.slice(0, 20), 'task')).toEqual([]);
});

test('results say what they are', () => {
  expect(results.slice(-2).map(({ detail }) => detail)).toEqual(['Agent', 'Manual step · Every day at 17:00']);
  expect(page('Map.excalidraw')).toMatchObject({ icon: 'lucidePalette', tint: 'var(--cvl-file-canvas)' });
  expect(page('Map.md')).toMatchObject({ icon: 'lucideFileText', tint: undefined });
});

test.each([
  ['---\ntags: [a]\n---\nText', 'Text'],
  ['---\r\na: 1\r\n---\r\n\r\nText', '\r\nText'],
  ['---\n---\nText', 'Text'],
  ['Text\n---\nmore\n---\n', 'Text\n---\nmore\n---\n'],
  ['x'.repeat(5000), 'x'.repeat(4000)],
])('of %j the preview shows %j', (markdown, excerpt) => {
  expect(pageExcerpt(markdown)).toBe(excerpt);
});

test('what was searched for stands apart in a snippet', () => {
  expect(snippetParts('a «b» c «d»')).toEqual(['a ', 'b', ' c ', 'd', '']);
});
