/*
 * Tests how listed entries become a tree: nesting, order, icons and the separation of schemes.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TreeNode } from '@corvelane/protocol';
import { FileStore } from '@corvelane/storage';
import { expect, test } from 'vitest';
import { applyTreeIcons, assemble, buildTree } from './tree.ts';

/**
 * Turns each node into an array of one short text followed by its children's arrays, such as
 * "Notes directory 📒". A missing icon is left out.
 */
const outline = (nodes: readonly TreeNode[]): unknown[] =>
  nodes.map(({ name, kind, fileType, icon, children }) => [
    [name, fileType ?? kind, icon].filter(Boolean).join(' '),
    ...(children ? outline(children) : []),
  ]);

test('a workspace reads as folders first, then all else by name', async () => {
  const files = new FileStore(mkdtempSync(join(tmpdir(), 'tree-')));
  for (const path of ['Notes/Plan.md', 'Notes/Board.excalidraw', 'Notes/photo.png', 'Notes/Notes.md', 'a: b.md']) {
    await files.writeAtomic(path, '');
  }
  // A folder named like a page must still be a directory.
  await files.mkdirp('Zoo.md');
  await files.writeAtomic('team:Agents/Scout.md', '');
  const tree = await buildTree(files);
  applyTreeIcons(
    tree,
    new Map([
      ['Notes/Notes.md', '📒'],
      ['Notes/photo.png', '?'],
    ]),
  );
  // The folder takes its icon from Notes/Notes.md, while the "?" for photo.png is ignored because
  // plain files get none. The `team:` page belongs to another root.
  expect(outline(tree)).toEqual([
    ['Notes directory 📒', ['Board.excalidraw canvas'], ['Notes page 📒'], ['photo.png image'], ['Plan page']],
    ['Zoo.md directory'],
    ['a: b page'],
  ]);
  expect(await buildTree(files, 'team:')).toMatchObject([{ name: 'Agents', path: 'team:Agents', kind: 'directory' }]);
  expect(await buildTree(files, 'user:')).toEqual([]);
});

test('letter case and accents matter last, and numbers count', () => {
  const entries = ['cherry', 'Banana 10', 'Banana 2', 'apple', 'Äpfel'].map((path) => ({
    path,
    kind: 'file' as const,
    mtimeMs: 0,
  }));
  // "Äpfel" precedes "apple" because f comes before p; the accent would count only between
  // otherwise equal names.
  expect(assemble(entries, '').map(({ name }) => name)).toEqual(['Äpfel', 'apple', 'Banana 2', 'Banana 10', 'cherry']);
});
