/*
 * Checks what happens to skills outside the sandbox: loading them from the team, the person and
 * plugins, choosing which ones a run gets, saving a skill's page, and wording what models read
 * about them. The loading test opens a workplace, while the others call the functions directly,
 * mostly on small skills made by loaded. Where order and choice matter, results are reduced to
 * their keys, joined by spaces.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { Persona, type PersonaTools } from '@corvelane/protocol/model/agents/personas';
import { SETTINGS_SECTIONS } from '@corvelane/protocol/model/settings/settings-sections';
import { afterEach, expect, test } from 'vitest';
import { openWorkplace, type Workplace } from '../runtime/test/workplace.ts';
import { GUIDE_BODY, withBuiltInSkills } from './built-in/index.ts';
import { updateSkillMarkdown } from './bundle.ts';
import { invokedSkillKeys, skillsForRun } from './for-run.ts';
import { loadSkills } from './load.ts';
import type { LoadedSkill } from './loaded-skill.ts';
import { invocationLine, skillDirectoriesBlock, skillIndex, skillsPromptBlock } from './sandbox/texts.ts';

let place: Workplace | undefined;
// Only the loading test opens a workplace, hence the optional call. Clearing it keeps the hook
// from closing the same one again after a later test.
afterEach(async () => {
  await place?.close();
  place = undefined;
});

/**
 * The name is quoted so that an empty one is still valid front matter, which the fallback to the
 * key needs for its test.
 */
const page = (name: string, description = 'Does it'): string =>
  `---\nname: ${JSON.stringify(name)}\ndescription: ${description}\n---\n\nDo it.\n`;

const loaded = (key: string): LoadedSkill => ({
  key,
  name: key.toUpperCase(),
  description: 'Does it',
  path: `team:Skills/${key}/SKILL.md`,
  files: [],
  body: 'Do it.',
});
const keysOf = (skills: readonly LoadedSkill[]): string[] => skills.map(({ key }) => key);

test('skills load from the team before the person before plugins, sorted by key', async () => {
  place = await openWorkplace();
  // The last three are left out: one has no SKILL.md, one has a folder name that is no key, and
  // artifacts is the key of a built-in skill. The broken and the nameless page still load, with
  // their key as the name.
  const files = {
    'Team/Skills/notes/SKILL.md': page('Team notes'),
    'Team/Skills/notes/scripts/deep/run.py': 'print(1)',
    'Team/Skills/broken/SKILL.md': '---\nname: [\n---\n Text ',
    'Team/Skills/nameless/SKILL.md': page(''),
    'Team/Skills/no-page/README.md': 'Text',
    'Team/Skills/Not A Key/SKILL.md': page('Never'),
    'Team/Skills/artifacts/SKILL.md': page('Never'),
  };
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(place.root, path)), { recursive: true });
    await writeFile(join(place.root, path), text);
  }
  const { client } = place;
  const person = {
    ...client,
    'workspace.tree': async (params: Parameters<(typeof client)['workspace.tree']>[0]) => {
      // Just the person's namespace is played here; other requests go on to the workplace's
      // client.
      if (params.namespace !== 'user') return client['workspace.tree'](params);
      const own = (key: string) => {
        const path = `user:Skills/${key}`;
        const skill = { name: 'SKILL', path: `${path}/SKILL.md`, kind: 'page' as const };
        return { name: key, path, kind: 'directory' as const, children: [skill] };
      };
      const children = [own('alpha'), own('notes'), own('unreadable')];
      return { tree: [{ name: 'Skills', path: 'user:Skills', kind: 'directory' as const, children }] };
    },
    'page.read': async (params: { path: string }) => {
      if (!params.path.startsWith('user:')) return client['page.read'](params);
      // A page that cannot be read drops out without failing the load, and leaves its key to a
      // plugin's skill.
      if (params.path.includes('unreadable')) throw new Error('unreadable');
      return { markdown: page('Own'), meta: { path: params.path, title: '', tags: [], updatedAt: '' } };
    },
  };
  const bundle = (key: string, name: string) => ({
    key,
    path: `p/${key}/SKILL.md`,
    files: [`p/${key}/SKILL.md`],
    markdown: page(name),
    pluginId: 'p',
  });
  // Hidden loses to the team's notes, and of two bundles with one key the first is kept.
  const fromPlugins = [bundle('notes', 'Hidden'), bundle('unreadable', 'First'), bundle('unreadable', 'Second')];
  const skills = await loadSkills(person, fromPlugins);
  expect(skills.map(({ key, name, pluginId = '' }) => `${key}: ${name} ${pluginId}`.trim())).toEqual([
    'alpha: Own',
    'broken: broken',
    'nameless: nameless',
    'notes: Team notes',
    'unreadable: First p',
  ]);
  // Where the front matter cannot be parsed, the whole page becomes the body, spaces included.
  expect(skills[1]).toMatchObject({ description: '', body: '---\nname: [\n---\n Text ' });
  expect(skills[3]).toEqual({
    key: 'notes',
    name: 'Team notes',
    description: 'Does it',
    path: 'team:Skills/notes/SKILL.md',
    files: ['team:Skills/notes/scripts/deep/run.py', 'team:Skills/notes/SKILL.md'],
    body: 'Do it.',
  });
});

test.each([
  ['/deploy-docs now', 'deploy-docs'],
  ['Please (/Deploy-Docs), then /alpha and /alpha', 'deploy-docs alpha'],
  ['a/alpha or https://x.org/alpha or /alpha-', ''],
  ['say "/alpha"\n/missing /artifacts', 'alpha'],
])('%j invokes %j', (prompt, keys) => {
  // Keys match in any case, come back in the prompt's order and count once. A slash after a letter
  // or inside a link invokes nothing, and /alpha- is not taken for alpha.
  expect(invokedSkillKeys(prompt, [loaded('alpha'), loaded('deploy-docs')]).join(' ')).toBe(keys);
});

test.each<[string, string, PersonaTools, string[], string]>([
  ['agt_a', '/beta', {}, ['alpha', 'artifacts', 'gone'], 'alpha beta artifacts'],
  ['agt_a', '', { write: false }, ['artifacts'], ''],
  ['agt_a', '', { artifacts: false }, [], ''],
  [ASSISTANT_ID, '', {}, [], 'artifacts using-corvelane'],
])('the skills of %s for %j', (id, prompt, tools, skills, keys) => {
  const persona = Persona.parse({ id, name: 'A', instructions: '', path: 'team:Agents/A.md', tools, skills });
  // In the first row the persona's skills are joined by the invoked beta, the unknown gone is
  // dropped and the built-in comes last. The second loses artifacts with the right to write. The
  // assistant gets both built-in skills without listing them, but not alpha or beta.
  expect(keysOf(skillsForRun(persona, prompt, [loaded('alpha'), loaded('beta')])).join(' ')).toBe(keys);
});

test('the built-in skills know the application, and none takes their place', () => {
  // The loaded artifacts is dropped, so zeta comes first and the built-in skills follow.
  const [first, artifacts, guide] = withBuiltInSkills([loaded('artifacts'), loaded('zeta')]);
  expect([first!.key, artifacts!.name, guide!.name]).toEqual(['zeta', 'Building artifacts', 'Using Corvelane']);
  expect(artifacts!.body).toContain(
    'load only from cdn.jsdelivr.net, unpkg.com and cdnjs.cloudflare.com, each pinned to an exact version',
  );
  const lines = GUIDE_BODY.split('\n');
  // The guide needs exactly one line for each settings section, so a section added without its
  // line fails here.
  for (const { id, label } of SETTINGS_SECTIONS) {
    expect(lines.filter((line) => line.startsWith(`- ${label} (\`${id}\`): `))).toHaveLength(1);
  }
  expect(GUIDE_BODY).toMatch(/Its models: Auto, \w/);
  // A placeholder left unfilled would show up as {{ or undefined.
  expect(artifacts!.body + GUIDE_BODY).not.toMatch(/\{\{|undefined/);
});

test('saving a skill keeps what else its page says', () => {
  const current = '---\nversion: 2\ndescription: Old\nlicense: MIT\n---\n\nOld\n';
  const saved = updateSkillMarkdown(current, { name: 'New', description: 'Better', body: 'New\n\n' });
  // The description changes where it stands, the missing name is added at the end, and version and
  // license stay. The two line ends after the new body shrink to one.
  expect(saved).toBe('---\nversion: 2\ndescription: Better\nlicense: MIT\nname: New\n---\n\nNew\n');
  expect(updateSkillMarkdown('', { name: 'A', description: 'B', body: 'C' })).toBe(
    '---\nname: A\ndescription: B\n---\n\nC\n',
  );
});

test('models are told of skills', () => {
  const [one, two] = [loaded('one'), loaded('two')];
  expect(invocationLine([])).toBe('');
  expect(invocationLine([one])).toBe(
    'The user invoked /one — load skill "ONE" with the skill tool and follow what it says.',
  );
  expect(invocationLine([one, two])).toBe(
    'The user invoked /one — load skill "ONE", /two — load skill "TWO" with the skill tool and follow what they say.',
  );
  expect(skillIndex([])).toBe('Available skills:\n  (no skills found)');
  expect(skillsPromptBlock([one])).toMatch(/^## Skills\n {2}- skill\("ONE"\): Does it\n\nLoad one with the skill tool/);
  const mount = { name: 'workspace', pluginId: 'p', writable: false };
  const block = skillDirectoriesBlock([one], [mount]);
  expect(block).toContain('  /workspace/skills/one/ - ONE: Does it\n');
  expect(block).toContain('  /workspace/mounts/workspace/ - the workspace scope of p, read only\n');
  // The words on saving appear only once a mount is writable.
  expect(block).not.toContain('goes to the workspace');
  expect(skillDirectoriesBlock([one], [{ ...mount, writable: true }])).toContain('goes to the workspace');
});
