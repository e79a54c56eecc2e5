import { classifyFile, type TreeNode } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { createDraft, draftedPath, renameDraft } from './tree-draft.ts';
import { visibleRows } from '../../parts/files/tree-rows.ts';

test.each([
  ['new-page', 'Work', 'Plan', 'Work/Plan.md'],
  ['new-page', 'Work', 'Plan.md', 'Work/Plan.md'],
  ['new-page', '', 'a/b', 'a b.md'],
  ['new-page', '', '  ', null],
  ['new-page', '', '..', null],
  ['new-canvas', '', 'Board', 'Board.excalidraw'],
  ['new-canvas', 'Work', 'Board.excalidraw', 'Work/Board.excalidraw'],
  ['new-folder', 'Work/Old', ' v1.2 ', 'Work/Old/v1.2'],
] as const)('%s in "%s" named "%s"', (mode, folder, typed, path) => {
  expect(draftedPath(createDraft(mode, folder), typed)).toBe(path);
});

function row(path: string) {
  const kind = path.endsWith('.md') ? 'page' : path.endsWith('/') ? 'directory' : 'file';
  const bare = path.replace(/\/$/, '');
  const name = bare.slice(bare.lastIndexOf('/') + 1).replace(/\.md$/, '');
  const fileType = kind === 'file' ? classifyFile(path) : undefined;
  const node = { name, path: bare, kind, ...(fileType && { fileType }) } as TreeNode;
  return visibleRows([node], new Set())[0]!;
}

test.each([
  // Looking at a name changes nothing, whatever it looks like.
  ['Notes/Plan.md', 'Plan', null],
  ['v1.2.html', 'v1.2', null],
  ['plan.v2.excalidraw', 'plan.v2 ', null],
  ['odd: name?.txt', 'odd: name?.txt', null],
  ['Notes/Plan.md', '', null],
  ['Notes/Plan.md', 'Plan.md', null],

  ['Notes/Plan.md', 'Ideas', 'Notes/Ideas.md'],
  ['Plan.md', 'v1.2', 'v1.2.md'],
  ['Old.files/', 'New.files', 'New.files'],
  ['Data/report.csv', 'summary', 'Data/summary.csv'],
  ['Data/report.csv', 'summary.txt', 'Data/summary.txt'],
  ['Old.files/README', 'LICENSE', 'Old.files/LICENSE'],
  ['Board.excalidraw', 'Map', 'Map.excalidraw'],
  ['v1.2.html', 'v1.3', 'v1.3.html'],
  ['v1.2.html', 'v1.3.txt', 'v1.3.txt'],
])('%s renamed to "%s"', (path, typed, renamed) => {
  expect(draftedPath(renameDraft(row(path)), typed)).toBe(renamed);
});
