/*
 * Passes manifests, folder names and an install sources file through their schemas and compares
 * the outcome with a table. An accepted value shows as null from themeManifestError but as
 * undefined from firstIssueSentence, so the two tables differ in their passing rows. The exact
 * sentences are part of what is tested, so rewording a schema's message breaks rows here.
 */
import { describe, expect, it } from 'vitest';
import { firstIssueSentence } from '../../util/problem.ts';
import { InstallSourcesFile } from './install-sources.ts';
import { ThemeFolderName, themeManifestError } from './themes.ts';

const theme = { name: 'dusk', label: 'Dusk', type: 'dark', swatches: ['#000', '#111', '#f80'], vars: {} };
/**
 * Valid as it stands: a color variable without options. The rows below break it by changing one or
 * two fields.
 */
const variable = { name: '--Accent-2', title: 'Accent', type: 'color', default: '#f80' };
const optionsSentence = 'variables.0 options belong to select variables only, and select requires them';

describe('a theme manifest', () => {
  // An unknown key such as `later` is tolerated. With type select and an empty options list the
  // pairing rule holds, as options is defined, so it is the list's minimum length of one that
  // refuses the row.
  it.each([
    [theme, null],
    [{ ...theme, later: 1 }, null],
    ['dusk', 'the file must contain a JSON object'],
    [[], 'the file must contain a JSON object'],
    [{ ...theme, type: 'sepia' }, 'type must be one of light, dark'],
    [{ ...theme, variables: [variable] }, null],
    [{ ...theme, variables: [{ ...variable, type: 'select' }] }, optionsSentence],
    [{ ...theme, variables: [{ ...variable, options: ['a'] }] }, optionsSentence],
    [{ ...theme, variables: [{ ...variable, type: 'select', options: [] }] }, expect.any(String)],
    [{ ...theme, swatches: ['#000'] }, expect.any(String)],
    [{ ...theme, vars: { '--accent': '#fff' } }, null],
    [{ ...theme, vars: { accent: '#fff' } }, 'vars.accent must be a --custom-property name'],
  ])('%j: %s', (value, problem) => expect(themeManifestError(value)).toEqual(problem));

  // `con` looks harmless, but Windows reserves it as a device name.
  it.each([
    ['Quiet Evening', undefined],
    ['a/b', 'must be the name of a single folder'],
    ['.hidden', 'must be the name of a single folder'],
    ['con', 'must be the name of a single folder'],
  ])('folder %j: %s', (name, problem) => expect(firstIssueSentence(ThemeFolderName, name)).toBe(problem));
});

it('refuses install sources under a name that is none', () => {
  const read = (plugins: object) => InstallSourcesFile.safeParse({ formatVersion: 1, plugins, themes: {} }).success;
  expect([read({ notes: 'https://example.org/notes' }), read({ '.hidden': 'x' })]).toEqual([true, false]);
});
