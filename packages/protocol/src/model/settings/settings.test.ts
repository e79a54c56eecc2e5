/*
 * Checks how the workspace settings document is completed on reading and how a patch stays
 * partial, then the rules of the editor layout and a few small schemas. Reading an empty object
 * yields the full set of defaults, which serves as the baseline for the later comparisons.
 * Failures are compared as sentences that begin with the dotted path of the field, and undefined
 * means that the document was accepted.
 */
import { describe, expect, it } from 'vitest';
import { firstIssueSentence } from '../../util/problem.ts';
import { EditorWorkspaceSetting } from './editor-layout.ts';
import { FilesAndLinks } from './preferences.ts';
import { settingsSectionLabel } from './settings-sections.ts';
import { UserName, WorkspaceSettingsFile, WorkspaceSettingsPatch } from './settings.ts';

describe('the workspace settings file', () => {
  const defaults = WorkspaceSettingsFile.parse({});

  it('is complete when read from nothing', () => {
    // Only the fields listed here are compared, so a changed default elsewhere, such as tasksView,
    // does not fail this test.
    expect(defaults).toMatchObject({
      schemaVersion: 2,
      profile: { name: '', role: '', email: '' },
      ai: { defaultModel: '', approvedDomains: ['*'], disabledProviders: [], enabledModels: {} },
      templates: {},
      agents: { assistant: { model: '', trusted: false } },
      files: { attachmentLocation: 'subfolder', attachmentPath: 'attachments', deleteBehaviour: 'trash' },
      ui: { sidebarWidth: 256, theme: 'light', activeTheme: 'daylight', editorFoldHeadings: true },
    });
  });

  it('fills in what a section lacks and drops what it does not know', () => {
    // Given values are spread over the defaults, so the empty approvedDomains replaces ['*'] and
    // is not taken as absent. Completion also reaches the nested assistant, which gains trusted:
    // false.
    const read = WorkspaceSettingsFile.parse({
      ui: { theme: 'dark' },
      agents: { assistant: { model: 'a:b' } },
      ai: { approvedDomains: [] },
      later: 1,
    });
    expect(read).toEqual({
      ...defaults,
      ui: { ...defaults.ui, theme: 'dark' },
      agents: { assistant: { model: 'a:b', trusted: false } },
      ai: { ...defaults.ai, approvedDomains: [] },
    });
  });

  it('never shares its defaults between two documents', () => {
    // Both results are changed in place. Were a default array or object handed out itself, 'a.md'
    // or the template would turn up in the third document.
    WorkspaceSettingsFile.parse({}).ui.favorites.push('a.md');
    WorkspaceSettingsFile.parse({}).templates['a'] = {} as never;
    expect(WorkspaceSettingsFile.parse({})).toEqual(defaults);
  });

  // Both bounds, 12 and 24, are allowed, and 16.5 fails because sizes are whole numbers. An empty
  // attachmentPath is valid here, unlike in FilesAndLinks.
  it.each([
    [{ ui: { editorFontSize: 12 } }, undefined],
    [{ ui: { editorFontSize: 24 } }, undefined],
    [{ ui: { editorFontSize: 11 } }, /^ui\.editorFontSize /],
    [{ ui: { editorFontSize: 25 } }, /^ui\.editorFontSize /],
    [{ ui: { editorFontSize: 16.5 } }, /^ui\.editorFontSize /],
    [{ schemaVersion: 1 }, 'schemaVersion must be 2'],
    [{ files: { attachmentPath: '' } }, undefined],
  ])('%j: %s', (document, problem) => {
    const sentence = firstIssueSentence(WorkspaceSettingsFile, document);
    // For a pattern only the field's path is pinned, leaving the rest of the wording open.
    if (problem instanceof RegExp) expect(sentence).toMatch(problem);
    else expect(sentence).toBe(problem);
  });

  it('takes patches that say no more than they change', () => {
    const patch = { ui: { theme: 'dark' }, agents: {}, files: {} };
    // schemaVersion is no field of a patch and is dropped, while the empty sections stay empty
    // instead of being filled with defaults.
    expect(WorkspaceSettingsPatch.parse({ ...patch, schemaVersion: 3 })).toEqual(patch);
    // The assistant is the exception: once given, it is completed, so naming only the model also
    // sets trusted to false.
    expect(WorkspaceSettingsPatch.parse({ agents: { assistant: { model: 'a:b' } } })).toEqual({
      agents: { assistant: { model: 'a:b', trusted: false } },
    });
  });
});

describe('the editor layout', () => {
  const pane = { id: 'a', tabs: [], activePath: 'a.md', weight: 1 };
  // The expected sentences start the schema's message with a small letter, after the path.
  it.each([
    [{ islands: [], activeIslandId: null }, undefined],
    [{ islands: [], activeIslandId: 'a' }, 'activeIslandId an empty workspace cannot have an active island'],
    [{ islands: [pane, pane], activeIslandId: 'a' }, 'islands.1.id island ids must be unique'],
    [{ islands: [{ ...pane, weight: 0 }], activeIslandId: 'a' }, expect.stringContaining('islands.0.weight')],
  ])('%j: %s', (layout, problem) => {
    expect(firstIssueSentence(EditorWorkspaceSetting, { version: 1, ...layout })).toEqual(problem);
  });
});

it('names settings pages, people and the attachment rule', () => {
  expect(['files', 'other'].map(settingsSectionLabel)).toEqual(['Files and links', 'other']);
  // Trimming comes before the length check: two spaces shrink to nothing and fail, while 102
  // characters with a space at either end count as 100 and pass.
  expect(['  ', ` ${'a'.repeat(100)} `, 'a'.repeat(101)].map((name) => UserName.safeParse(name).success)).toEqual([
    false,
    true,
    false,
  ]);
  expect(FilesAndLinks.safeParse({ attachmentLocation: 'root', attachmentPath: '' }).success).toBe(false);
});
