/*
 * Tests for the plugin manifest, for ids and header icons, and for the snippets and decorations
 * that plugins add to the editor. The manifest rows about a field spread one valid object and
 * change that field alone, so the sentence expected can be traced to it. The limits on lists are
 * tested with the largest size accepted and the next one up.
 */
import { describe, expect, it } from 'vitest';
import { PluginDecorationsFile } from './plugin-decorations.ts';
import { PluginDecorationStyle, PluginSnippet, PluginSnippetsFile } from './plugin-editor.ts';
import { sameHeaderIcon } from './plugin-header-icons.ts';
import { PluginContributionId, PluginFolderName } from './plugin-ids.ts';
import { manifestError, PluginManifest } from './plugins.ts';

/**
 * Holds the required fields and no others. The schema fills in no defaults, which is why parsing
 * gives back an equal object.
 */
const manifest = {
  id: 'my-plugin',
  name: 'My plugin',
  version: '1.0.0',
  description: 'Does one thing',
  author: { name: 'A' },
  minAppVersion: '1.0.0',
  corvelaneApi: 1,
};

describe('a plugin manifest', () => {
  // Null means a valid manifest. A problem inside a list is named by its position, as in
  // 'connectors.0'.
  it.each([
    [manifest, null],
    [[], 'the file must contain a JSON object'],
    [null, 'the file must contain a JSON object'],
    [{ ...manifest, permissions: { read: 'page' } }, 'permissions.read must name a scope'],
    [{ ...manifest, version: undefined }, 'version is required'],
    [{ ...manifest, version: '1.0' }, 'version must be MAJOR.MINOR.PATCH'],
    [{ ...manifest, corvelaneApi: 2 }, 'corvelaneApi must be 1'],
    [{ ...manifest, id: 'My-Plugin' }, 'id must be a lowercase slug'],
    [{ ...manifest, connectors: ['../a.json'] }, 'connectors.0 must name a file inside the plugin folder'],
  ])('%j: %s', (value, problem) => expect(manifestError(value)).toBe(problem));

  it('is read without what this version does not know', () => {
    // An unknown field is dropped and not refused, so a manifest with additional fields stays
    // readable.
    expect(PluginManifest.parse({ ...manifest, later: 1 })).toEqual(manifest);
  });
});

it('tells ids apart', () => {
  const ids = ['my.plugin_v2-x', 'a'.repeat(64), 'a'.repeat(65), '.hidden', '-x', 'a b'];
  // The two rules part only at 65 characters: a contribution id ends at 64, while a folder name
  // has no upper limit.
  expect(ids.map((id) => PluginContributionId.safeParse(id).success)).toEqual([true, true, false, false, false, false]);
  expect(ids.map((id) => PluginFolderName.safeParse(id).success)).toEqual([true, true, true, false, false, false]);
  const icon = { pluginId: 'a', kind: 'view', id: 'b' } as const;
  expect([icon, { ...icon, kind: 'command' } as const].map((other) => sameHeaderIcon(icon, other))).toEqual([
    true,
    false,
  ]);
});

describe('what plugins add to the editor', () => {
  // A slash may stand inside a trigger but not at its start, and a space is refused.
  it.each([
    ['todo', true],
    ['d/m', true],
    ['/date', false],
    ['to do', false],
  ])('snippet %j: %s', (trigger, valid) => {
    expect(PluginSnippet.safeParse({ trigger, snippet: 'a' }).success).toBe(valid);
  });

  const style = { color: 'accent' };
  // The lookahead is refused although JavaScript's own RegExp would accept it. 'bold: false'
  // counts as no style at all.
  it.each([
    [{ match: { pattern: 'a{2}' }, style }, undefined],
    [{ match: { frontmatter: { key: 'a', equals: 'b' } }, style: { bold: true } }, undefined],
    [{ match: { pattern: 'a(?=b)' }, style }, 'pattern must be a valid regular expression'],
    [{ match: {}, style }, 'must set a pattern, a frontmatter test, or both'],
    [{ match: { pattern: 'a' }, style: { bold: false } }, 'must set a color, or one of bold, italic and underline'],
  ])('decoration %j: %s', (rule, problem) => {
    expect(PluginDecorationsFile.safeParse([rule]).error?.issues[0]?.message).toBe(problem);
  });

  it('stays within bounds', () => {
    const rule = { match: { pattern: 'a' }, style: PluginDecorationStyle.parse(style) };
    // The list repeats one rule, so duplicates are accepted and each counts towards the limit of
    // 50.
    expect([50, 51].map((count) => PluginDecorationsFile.safeParse(Array(count).fill(rule)).success)).toEqual([
      true,
      false,
    ]);
    const snippet = { trigger: 'a', snippet: 'b' };
    expect([100, 101].map((count) => PluginSnippetsFile.safeParse(Array(count).fill(snippet)).success)).toEqual([
      true,
      false,
    ]);
  });
});
