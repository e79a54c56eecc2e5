/*
 * Checks the conversion between workspace paths and disk places, and the steps up, down and across
 * folders. Every function here works on text alone, so no disk is touched.
 */
import { expect, test } from 'vitest';
import {
  ancestorFolders,
  childPathOf,
  isUnderFolder,
  movedPath,
  parentPathOf,
  PERSONAL_LAYOUT,
  toDiskPath,
  toPublicPath,
  WORKSPACE_LAYOUT,
} from './paths.ts';

// Each row is run in both directions, so a layout must map a path and its disk place onto each
// other without loss.
test.each([
  ['', 'Data', WORKSPACE_LAYOUT],
  ['team:', 'Team', WORKSPACE_LAYOUT],
  ['Notes/a.md', 'Data/Notes/a.md', WORKSPACE_LAYOUT],
  ['team:Agents/Scout.md', 'Team/Agents/Scout.md', WORKSPACE_LAYOUT],
  ['user:', '', PERSONAL_LAYOUT],
  ['user:Agents/Scout.md', 'Agents/Scout.md', PERSONAL_LAYOUT],
])('"%s" stands at "%s" on disk, and back', (path, diskPath, layout) => {
  expect(toDiskPath(path, layout)).toBe(diskPath);
  expect(toPublicPath(diskPath, layout)).toBe(path);
});

test('a path has no place in a layout without its tree', () => {
  expect(() => toDiskPath('user:x.md')).toThrow('no folder for user: paths here');
  expect(() => toDiskPath('x.md', PERSONAL_LAYOUT)).toThrow('no folder for content paths here');
  expect(toPublicPath('')).toBeUndefined();
  // "Database" begins with "Data" but is another folder, so the match needs the slash.
  expect(toPublicPath('Database/x')).toBeUndefined();
});

test('going up and down keeps the scheme', () => {
  // "team:Agents" has no slash behind its scheme, so its parent is the bare scheme.
  expect(['team:Agents/a.md', 'team:Agents', 'a.md'].map(parentPathOf)).toEqual(['team:Agents', 'team:', '']);
  expect(childPathOf('team:', 'Agents')).toBe('team:Agents');
  expect(childPathOf('Notes', 'a.md')).toBe('Notes/a.md');
  expect(ancestorFolders('a/b/c.md')).toEqual(['a', 'a/b']);
  expect(ancestorFolders('team:Agents/memory/x.md')).toEqual(['team:Agents', 'team:Agents/memory']);
});

// An empty folder turns into the prefix "/", which no relative path has, so the content root holds
// nothing by this test.
test.each([
  ['Notes', 'Notes', true],
  ['Notes', 'Notes/a.md', true],
  ['Notes/', 'Notes/a.md', true],
  ['Notes', 'Notes2/a.md', false],
  ['', 'a.md', false],
])('under "%s" lies "%s": %s', (folder, path, expected) => {
  expect(isUnderFolder(folder, path)).toBe(expected);
});

// Only the leading "Notes" is exchanged, and "Notes2" stays because it is no descendant.
test.each([
  ['Notes', 'Old/Notes'],
  ['Notes/a.md', 'Old/Notes/a.md'],
  ['Notes2/a.md', 'Notes2/a.md'],
])('when "Notes" moved to "Old/Notes", "%s" is at "%s"', (path, expected) => {
  expect(movedPath(path, 'Notes', 'Old/Notes')).toBe(expected);
});
