/*
 * Pins down how the Markdown page of an agent is read, given an id and edited. Most cases build a
 * small page from frontmatter and body, run one function on it and compare the whole text, so a
 * lost key, a changed order or a stray blank line fails too. Pages that cannot be understood are
 * refused or left alone, never rewritten.
 */
import { expect, test } from 'vitest';
import { parsePersona, setRoutineCloud, updatePersonaMarkdown, withFreshId, type AgentPatch } from './pages.ts';

/**
 * The frontmatter must bring its own final newline, or the closing dashes would end up on its last
 * line.
 */
const page = (frontmatter: string, body = 'Write.'): string => `---\n${frontmatter}---\n\n${body}`;

test('a page is an agent when its frontmatter is that of one, and is named like its file', () => {
  const read = (frontmatter: string) => parsePersona('team:Agents/Research lead.md', page(frontmatter, ' Lead. \n'));
  // The unknown key mood is dropped without making the page invalid, the body is trimmed, and the
  // name comes from the path without folder and extension.
  expect(read('id: agt_a\ncolor: "#12AB9f"\nmood: sunny\n')).toEqual({
    id: 'agt_a',
    name: 'Research lead',
    color: '#12AB9f',
    instructions: 'Lead.',
    path: 'team:Agents/Research lead.md',
    spaces: [],
    skills: [],
    trusted: false,
  });
  // In turn: a color that is not hexadecimal, an id of the wrong form, no id, YAML that does not
  // parse, and a list where a mapping is needed.
  for (const broken of ['id: agt_a\ncolor: red\n', 'id: writer\n', 'role: Writes\n', 'id: [\n', '- id\n']) {
    expect(read(broken), broken).toBeNull();
  }
});

test('a page without an id gets one in first place, unless it is blank or its frontmatter cannot be read', () => {
  expect(withFreshId(page('role: Writes\nmood: sunny\n'))).toMatch(
    /^---\nid: agt_[0-9a-z]{12}\nrole: Writes\nmood: sunny\n---\n\nWrite\.\n$/,
  );
  expect(withFreshId('Write.')).toMatch(/^---\nid: agt_\w+\n---\n\nWrite\.\n$/);
  expect(withFreshId('\n')).toBeNull();
  // An id key that is present blocks a new id, even when its value is empty or of the wrong form.
  // The last two have no mapping that an id could be added to.
  for (const kept of ['id: writer\n', 'id:\n', 'role: [\n', '- Writes\n']) {
    expect(withFreshId(page(kept)), kept).toBeNull();
  }
});

/**
 * Shared by the patch cases and the cloud test, both of which rely on its exact spelling.
 */
const cloudRoutine = 'routine:\n  schedule: 0 8 * * *\n  cloud: true\n';

test.each<[name: string, before: string, patch: AgentPatch, after: string]>([
  ['what is usual is not written', 'active: false\nmemory: false\n', { active: true, memory: true }, ''],
  ['what is not is', '', { active: false, memory: false }, 'active: false\nmemory: false\n'],
  ['tools that are off', '', { tools: { read: true, webFetch: false } }, 'tools:\n  webFetch: false\n'],
  ['tools that are all on', 'tools:\n  write: false\n', { tools: { read: true } }, ''],
  ['empty lists go, but spaces stay', 'collaborators:\n  - agt_b\n', { collaborators: [], spaces: [] }, 'spaces: []\n'],
  ['an empty model goes', 'model: openai:gpt\n', { model: '' }, ''],
  [
    'null brings the usual limit back',
    'maxSteps: 5\nicon: bot\n',
    { maxSteps: null, icon: null, budgetUsd: 3 },
    'budgetUsd: 3\n',
  ],
  [
    'a new schedule stays in the cloud',
    cloudRoutine,
    { routine: { schedule: '0 9 * * 1' } },
    'routine:\n  schedule: 0 9 * * 1\n  cloud: true\n',
  ],
  ['a routine can go', cloudRoutine, { routine: null }, ''],
  ['a value keeps its place', 'role: Writes\nmood: sunny\n', { role: 'Edits' }, 'role: Edits\nmood: sunny\n'],
])('a patch: %s', (_, before, patch, after) => {
  // The id stands before both texts, so an empty expectation means that nothing but the id is
  // left.
  expect(updatePersonaMarkdown(page(`id: agt_a\n${before}`), patch)).toBe(page(`id: agt_a\n${after}`));
});

test('a patch replaces the instructions as they are, and no page that cannot be read', () => {
  // The leading newline becomes the blank line after the frontmatter, and the space before the
  // word survives; trimming would lose it.
  expect(updatePersonaMarkdown(page('id: agt_a\n'), { instructions: '\n Edit.\n' })).toBe(
    '---\nid: agt_a\n---\n\n Edit.\n',
  );
  expect(() => updatePersonaMarkdown(page('role: [\n'), { role: 'Edits' })).toThrow('cannot be read');
});

test('the cloud mark is set and taken back, on a routine only', () => {
  const here = page('id: agt_a\nroutine:\n  schedule: 0 8 * * *\n');
  const inCloud = page(`id: agt_a\n${cloudRoutine}`);
  expect(setRoutineCloud(here, true)).toBe(inCloud);
  expect(setRoutineCloud(inCloud, false)).toBe(here);
  // The extra spaces, the YAML comment and the missing blank line would hardly survive being
  // parsed and written again, so equality shows that the text came back untouched.
  const without = '---\nid:   agt_a # mine\n---\nWrite.\n\n';
  expect(setRoutineCloud(without, true)).toBe(without);
});
