import { expect, test } from 'vitest';
import { toolPermissionRows } from './tool-permission-rows.ts';

test('what the server offers stands before what only the page still names', () => {
  const rows = toolPermissionRows(
    [
      { name: 'search', description: 'Finds pages', annotations: { readOnlyHint: true } },
      { name: 'write' },
      { name: 'remove', description: 'Removes a page' },
    ],
    [
      { name: 'gone', permission: 'allow', readOnly: true, alwaysLoaded: true },
      { name: 'remove', permission: 'block', alwaysLoaded: true },
    ],
    { search: 29, remove: 31 },
  );
  expect(rows).toEqual([
    {
      name: 'search',
      description: 'Finds pages',
      tokens: 29,
      permission: 'allow',
      readOnly: true,
      alwaysLoaded: false,
    },
    { name: 'write', tokens: 0, permission: 'ask', readOnly: false, alwaysLoaded: false },
    {
      name: 'remove',
      description: 'Removes a page',
      tokens: 31,
      permission: 'block',
      readOnly: false,
      alwaysLoaded: false,
    },
    { name: 'gone', tokens: 0, permission: 'allow', readOnly: true, alwaysLoaded: true },
  ]);
});
