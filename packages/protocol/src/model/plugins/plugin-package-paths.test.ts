/*
 * Table tests for the functions that turn a plugin id and a path into a store path or null, and a
 * check of which error codes count as published to plugins.
 */
import { expect, it } from 'vitest';
import { isPluginApiErrorCode, permissionDenied } from './plugin-errors.ts';
import { pluginPackagePath, pluginStorePath, pluginViewStatePath } from './plugin-package-paths.ts';

// 'my-plugin-2/a.txt' gives null because the prefix compared is 'my-plugin/', slash included.
// '../x' does start with '../', so there it is the folder name rule that refuses the id '..'.
it.each([
  [pluginPackagePath, 'my-plugin', 'dist/entry/', 'my-plugin/dist/entry'],
  [pluginPackagePath, '.hidden', 'a', null],
  [pluginPackagePath, 'my-plugin', '../other/entry', null],
  [pluginPackagePath, 'my-plugin', 'a\\b', null],
  [pluginPackagePath, 'my-plugin', '', null],
  [pluginStorePath, 'my-plugin', 'my-plugin/a/b.txt', 'my-plugin/a/b.txt'],
  [pluginStorePath, 'my-plugin', 'my-plugin-2/a.txt', null],
  [pluginStorePath, 'my-plugin', 'my-plugin/a/../../x', null],
  [pluginStorePath, '..', '../x', null],
  [pluginViewStatePath, 'my-plugin', 'board', 'my-plugin/views/board.json'],
  [pluginViewStatePath, 'my-plugin', 'a/b', null],
  [pluginViewStatePath, 'my-plugin', 'x'.repeat(65), null],
])('keeps plugin files in their folder: %o of %s, %s', (pathOf, id, path, expected) => {
  expect(pathOf(id, path)).toBe(expected);
});

it('publishes only some codes to plugins', () => {
  expect(['marshal-key', 'vm-deadline', 'plugin-disabled', 7].map(isPluginApiErrorCode)).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(permissionDenied('no scope')).toMatchObject({ message: 'permission denied: no scope', name: 'CvlError' });
});
