import { expect, test } from 'vitest';
import { moveTargets } from './move-targets.ts';

const folders = [
  { path: 'a', depth: 0 },
  { path: 'a/b', depth: 1 },
  { path: 'ab', depth: 0 },
];

test.each([
  ['a', 'directory', ['Acme, current', '-ab']],
  ['a/b', 'directory', ['Acme', '-a, current', '-ab']],
  ['a/x.md', 'page', ['Acme', '-a, current', '--b', '-ab']],
  ['x.png', 'file', ['Acme, current', '-a', '--b', '-ab']],
] as const)('%s can move to', (path, kind, expected) => {
  const shown = moveTargets({ path, kind }, folders, 'Acme').map(
    ({ title, depth, isCurrent }) => '-'.repeat(depth) + title + (isCurrent ? ', current' : ''),
  );
  expect(shown).toEqual(expected);
});
