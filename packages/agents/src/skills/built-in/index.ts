// Skills that are part of the application. No file of a workspace stands for them, and none can take their place.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { SKILL_FILE_NAME, SKILLS_DIR } from '@corvelane/protocol';
import { ARTIFACTS_SKILL_KEY } from '@corvelane/protocol/model/agents/personas';
import { SANDBOX_LIBRARY_HOSTS } from '@corvelane/protocol/model/pages/artifacts';
import { SETTINGS_SECTIONS } from '@corvelane/protocol/model/settings/settings-sections';
import { FUNDED_MODELS, fundedLabel } from '../../models/lists/gateway-models.ts';
import type { LoadedSkill } from '../loaded-skill.ts';
import { ON_SETTINGS_PAGE } from './settings-pages.ts';

/**
 * The key is also the skill's folder name in the path that builtIn composes, and through
 * BUILT_IN_KEYS it is closed to loaded skills.
 */
const GUIDE_SKILL_KEY = 'using-corvelane';

/**
 * Each entry must parse as an absolute URL, or importing this module throws. Only the host is
 * kept, without scheme or path.
 */
const hosts = SANDBOX_LIBRARY_HOSTS.map((origin) => new URL(origin).host);
/**
 * Needs at least two hosts to read well: a, b and c become "a, b and c".
 */
const libraries = `${hosts.slice(0, -1).join(', ')} and ${hosts.at(-1)}`;

export const ARTIFACT_LOADS =
  `Scripts, stylesheets and fonts load only from ${libraries}, each pinned to an exact version. Inline everything else: ` +
  'no other host loads, and web requests, images and frames from the web all fail.';

export const ARTIFACTS_SKILL = builtIn({
  key: ARTIFACTS_SKILL_KEY,
  name: 'Building artifacts',
  description:
    'Build an interactive artifact: a dashboard, tracker, checklist, calculator or visualization as a self-contained HTML page.',
  body: written('artifacts.md', { loads: ARTIFACT_LOADS }),
});

/**
 * One list line per settings section, in the order of SETTINGS_SECTIONS, then the model labels
 * with "Auto" in front. The texts are keyed by section id, so a new section needs its entry in
 * ON_SETTINGS_PAGE too.
 */
export const GUIDE_BODY = written('guide.md', {
  settings: SETTINGS_SECTIONS.map(({ id, label }) => `- ${label} (\`${id}\`): ${ON_SETTINGS_PAGE[id]}`).join('\n'),
  models: ['Auto', ...FUNDED_MODELS.map(fundedLabel)].join(', '),
});

export const GUIDE_SKILL = builtIn({
  key: GUIDE_SKILL_KEY,
  name: 'Using Corvelane',
  description:
    'How Corvelane, the application you run in, works and where each of its settings is. Load it before you answer a ' +
    'question about the application itself, because the workspace does not hold the answer.',
  body: GUIDE_BODY,
});

const BUILT_IN_SKILLS: readonly LoadedSkill[] = [ARTIFACTS_SKILL, GUIDE_SKILL];
/**
 * Derived from the list, so a skill added there has its key reserved as well.
 */
const BUILT_IN_KEYS: ReadonlySet<string> = new Set(BUILT_IN_SKILLS.map(({ key }) => key));
export const isBuiltInSkillKey = (key: string): boolean => BUILT_IN_KEYS.has(key);

/**
 * Loaded skills with a reserved key drop out before the built-in ones are appended, so a built-in
 * key occurs once. The given array stays unchanged.
 */
export const withBuiltInSkills = (skills: readonly LoadedSkill[]): LoadedSkill[] => [
  ...skills.filter(({ key }) => !isBuiltInSkillKey(key)),
  ...BUILT_IN_SKILLS,
];

function builtIn(skill: Pick<LoadedSkill, 'key' | 'name' | 'description' | 'body'>): LoadedSkill {
  // The path has the form of a stored skill's, and the empty file list means that relativeFiles
  // finds nothing beside the page.
  return { ...skill, path: `${SKILLS_DIR}/${skill.key}/${SKILL_FILE_NAME}`, files: [] };
}

/** A text from beside this file, with what only the code knows put in for "{{name}}". */
function written(file: string, facts: Readonly<Record<string, string>>): string {
  // Read synchronously during import, so the exported constants are complete for whoever imports
  // them, and a missing file fails at once.
  const text = readFileSync(join(import.meta.dirname, file), 'utf8').trim();
  // A replacer function puts each fact in literally, where a replacement string would give "$"
  // sequences a special meaning. Every name in the text needs an entry in facts, since the "!"
  // checks nothing at run time.
  return text.replace(/\{\{(\w+)\}\}/g, (_, name: string) => facts[name]!);
}
