/*
 * Exercises the settings kept in the account: merging changes into the document, combining changes
 * not yet sent, and reading documents, responses and host approvals. Merging works per key in the
 * map fields and replaces other fields whole. A null entry stands for a removal, which takes
 * effect when applied to a document but is retained when two sets of changes are combined.
 */
import { describe, expect, it } from 'vitest';
import { newCommandId } from '../cloud/cloud-resources.ts';
import { ChangeWorkspaceSettingsRequest, WorkspaceSettingsChanges } from '../cloud/cloud-workspace-settings.ts';
import {
  approvedHostsOf,
  EMPTY_PERSONAL_SETTINGS,
  mergePersonalSettings,
  mergePersonalSettingsChanges,
  PersonalSettings,
  PersonalSettingsChanges,
  PersonalSettingsResponse,
  syncedFieldsOf,
} from './personal-settings.ts';

const notes = { name: 'Notes', source: 'https://example.org/notes', fingerprint: 'a'.repeat(64) };

describe('changes to the personal settings', () => {
  // Favorites of A become an empty list while B is untouched, and removing the absent plugin
  // `other` is no error. A refused host stays as false, and an empty map replaces a theme's
  // overrides whole.
  it.each([
    [{ theme: 'light', editorFontSize: 14 }, { theme: 'dark' }, { theme: 'dark', editorFontSize: 14 }],
    [{ favorites: { A: ['a.md'], B: ['b.md'] } }, { favorites: { A: [] } }, { favorites: { A: [], B: ['b.md'] } }],
    [{ plugins: { notes } }, { plugins: { notes: null, other: null } }, { plugins: {} }],
    [
      { approvedHosts: { 'A/a.org': true } },
      { approvedHosts: { 'A/a.org': false } },
      { approvedHosts: { 'A/a.org': false } },
    ],
    [{ themeVars: { Dusk: { '--a': 'b' } } }, { themeVars: { Dusk: {} } }, { themeVars: { Dusk: {} } }],
  ] satisfies [object, PersonalSettingsChanges, object][])('%j with %j: %j', (before, changes, after) => {
    const document = PersonalSettings.parse({ schemaVersion: 1, ...before });
    expect(mergePersonalSettings(document, changes)).toEqual({ schemaVersion: 1, ...after });
  });

  it('keep their removals until they are sent', () => {
    // Dropping these nulls while combining would lose the removals, and the account would keep the
    // entries.
    const older = { aiModels: { openai: null }, plugins: { notes: null } };
    expect(mergePersonalSettingsChanges(older, { aiModels: { google: ['a'] } })).toEqual({
      aiModels: { openai: null, google: ['a'] },
      plugins: { notes: null },
    });
  });

  it('remove only what may be removed, and set only what is valid', () => {
    expect(PersonalSettingsChanges.safeParse({ favorites: { A: null } }).success).toBe(false);
    // The type admits any number, so 30 compiles; parsing the merged document throws, as the
    // largest size is 24.
    expect(() => mergePersonalSettings(EMPTY_PERSONAL_SETTINGS, { editorFontSize: 30 })).toThrow();
  });
});

it('reads only documents of its own version', () => {
  const documents = [{ schemaVersion: 1 }, {}, { schemaVersion: 2 }, { schemaVersion: 1, later: 1 }];
  expect(documents.map((document) => PersonalSettings.safeParse(document).success)).toEqual([
    true,
    false,
    false,
    false,
  ]);
  const response = { revision: 0, settings: EMPTY_PERSONAL_SETTINGS };
  // The response drops an unknown key, whereas the settings inside it are strict and would be
  // refused for one.
  expect(PersonalSettingsResponse.parse({ ...response, later: 1 })).toEqual(response);
  expect(syncedFieldsOf(EMPTY_PERSONAL_SETTINGS)).toEqual({});
});

it('lists the hosts approved in one workspace', () => {
  const hosts = { 'A/b.org': true, 'A/a.org': true, 'A/c.org': false, 'B/d.org': false };
  // B has an entry, though a refused one, and gives an empty list; C has none and gives null. The
  // hosts of A come back sorted, without the refused c.org.
  expect(['A', 'B', 'C'].map((id) => approvedHostsOf(hosts, id))).toEqual([['a.org', 'b.org'], [], null]);
  expect(approvedHostsOf(undefined, 'A')).toBeNull();
});

it('changes the settings of a cloud workspace', () => {
  // `more` is spread last, so each call can add to or override the valid base request.
  const asks = (more: object) =>
    ChangeWorkspaceSettingsRequest.safeParse({ version: 1, commandId: newCommandId(), changes: {}, ...more }).success;
  // `offered` may be true or absent, but not false.
  expect([asks({}), asks({ offered: true }), asks({ offered: false })]).toEqual([true, true, false]);
  // A template can be removed with null, whereas trashBehaviour cannot.
  expect(WorkspaceSettingsChanges.safeParse({ templates: { notes: null } }).success).toBe(true);
  expect(WorkspaceSettingsChanges.safeParse({ trashBehaviour: null }).success).toBe(false);
});
