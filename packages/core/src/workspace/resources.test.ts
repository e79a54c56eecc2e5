/*
 * Tests which paths a plugin's scope covers, and how paths are confined to a folder once symbolic
 * links are followed. The second group builds one small tree in a temporary folder, and its cases
 * only read it, so they do not depend on their order.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { isInsideRoot, resolveInsideRoot, resolveWorkspaceFolderPick } from './real-paths.ts';
import { folderContainsFolder, moveAuthorized, scopeContains } from './resources.ts';

test('scopes cover content only', () => {
  const [workspace, page] = [{ kind: 'workspace' }, { kind: 'current-page' }] as const;
  expect(scopeContains(workspace, 'a.md', null)).toBe(true);
  // The workspace scope accepts whatever has a canonical resource, so this false means that a
  // `team:` path has none.
  expect(scopeContains(workspace, 'team:a.md', null)).toBe(false);
  expect(scopeContains(page, 'Notes/A.md', 'notes/a.md')).toBe(true);
  expect(scopeContains(page, 'Notes/A.md', null)).toBe(false);
  // A move needs both ends in scope, and here only the source is the current page.
  expect(moveAuthorized(page, 'a.md', 'b.md', 'a.md')).toBe(false);
  expect(folderContainsFolder('Notes/', 'notes/a')).toBe(true);
  expect(folderContainsFolder('Notes', 'notes 2')).toBe(false);
});

describe('real folders', () => {
  // Resolved first, because the system's temporary folder may itself lie behind a link, while the
  // results hold real paths.
  const place = realpathSync(mkdtempSync(join(tmpdir(), 'real-')));
  const root = join(place, 'root');
  mkdirSync(join(root, 'a/b'), { recursive: true });
  // Its path begins with the text of the root's path, so a comparison without the separator would
  // count it as inside.
  mkdirSync(join(place, 'root 2'));
  writeFileSync(join(place, 'secret'), '');
  symlinkSync(join(place, 'secret'), join(root, 'out'));
  symlinkSync(join(root, 'a'), join(root, 'in'));
  symlinkSync(join(root, 'a'), join(place, 'to a'));

  test.each([
    ['a/b', join(root, 'a/b')],
    ['', root],
    ['in', join(root, 'in')],
    ['out', null],
    ['../secret', null],
    ['../root 2', null],
    ['none', null],
  ])('%j resolves to %j', async (path, resolved) => expect(await resolveInsideRoot(root, path)).toBe(resolved));

  test('absolute paths are judged by where they lead', async () => {
    const paths = ['a', root, join(root, 'in/b'), join(root, 'out'), join(place, 'root 2'), join(root, 'none')];
    const inside = await Promise.all(paths.map((path) => isInsideRoot(root, path)));
    expect(inside).toEqual([false, true, true, false, false, false]);
  });

  test.each([
    ['root', { kind: 'is-root' }],
    ['root/a/b', { kind: 'ok', path: 'a/b' }],
    ['to a', { kind: 'ok', path: 'a' }],
    ['root 2', { kind: 'outside' }],
    ['none', { kind: 'outside' }],
  ])('picking %s', async (path, pick) => {
    expect(await resolveWorkspaceFolderPick(root, join(place, path))).toEqual(pick);
  });
});
