import type { TrashEntry } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { goneFolders } from './gone-folders.ts';

const entry = (id: string, originalPath: string, held: TrashEntry['held'] = 'device'): TrashEntry => ({
  id,
  originalPath,
  held,
  deletedAt: '2026-03-05T09:00:00.000Z',
});

test('a folder that went comes back with the newest of everything that it held', () => {
  const trash = [
    entry('1', 'Trip/Lisbon/Plan.md'),
    entry('2', 'Roadmap.md'),
    entry('3', 'Trip/Packing.md'),
    entry('4', 'Trip/Packing.md'),
    entry('5', 'Notes/Monday.md'),
    entry('6', 'Notes/Tuesday.md'),
    entry('7', 'Alone/One.md'),
    entry('8', 'Elsewhere/One.md', 'cloud'),
    entry('9', 'Elsewhere/Two.md', 'cloud'),
  ];
  const gone = [...goneFolders(trash, ['Notes'])].map(([first, { path, entries }]) => [
    first,
    path,
    entries.map(({ id }) => id).toSorted(),
  ]);
  expect(gone).toEqual([['1', 'Trip', ['1', '3']]]);
});
