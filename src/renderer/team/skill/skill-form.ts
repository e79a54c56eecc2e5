import { DefinitionScope, record, type Skill, skillKeyProblem, type TreeNode, z } from '@corvelane/protocol';
import { PickedFiles } from '../../app/engine/kept-files.ts';
import { fileLook, type FormFileRow } from '../../parts/definitions/form-file-list.ts';

/** A skill as somebody writes it. */
const SkillForm = record({
  name: z.string(),
  key: z.string(),
  description: z.string(),
  body: z.string(),
  /** Where a new one goes; one that exists is moved at once. */
  scope: DefinitionScope,
  /** The files that saving adds to its folder, and the paths that it removes there. */
  added: PickedFiles,
  removed: z.array(z.string()),
});
export type SkillForm = z.infer<typeof SkillForm>;
export const SkillEdits = SkillForm.partial();
export type SkillEdits = Partial<SkillForm>;

/** Choosing who has a new skill is not yet writing one. */
export const changesSkill = (edits: SkillEdits): boolean =>
  Object.entries(edits).some(([field, value]) => field !== 'scope' && !(Array.isArray(value) && value.length === 0));

export const BLANK_SKILL: SkillForm = {
  name: '',
  key: '',
  description: '',
  body: '',
  scope: 'workspace',
  added: [],
  removed: [],
};

export function newKeyProblem(key: string, skills: readonly Skill[]): string | null {
  const problem = skillKeyProblem(key);
  if (problem) return problem;
  return skills.some((skill) => skill.key === key) ? `A skill with the key /${key} already exists.` : null;
}

export interface SkillFileRow extends FormFileRow {
  /** Its name within the skill's folder. */
  readonly file: string;
}

/** The files of a skill beside its own page, saved or still to be added. */
export function fileRows(
  folder: string,
  saved: readonly TreeNode[],
  { removed, added }: Pick<SkillForm, 'added' | 'removed'>,
): SkillFileRow[] {
  const kept = saved
    .filter(({ path }) => !removed.includes(path))
    .map(({ path }): SkillFileRow => {
      const file = path.slice(folder.length + 1);
      return { ...fileLook(file), key: path, file, path, badges: [], removal: 'Remove this file when you save' };
    });
  const files = new Set(kept.map(({ file }) => file));
  const staged = added.map(({ name: file }): SkillFileRow => {
    const badges = files.has(file) ? ['new', 'replaces'] : ['new'];
    return { ...fileLook(file), key: `new ${file}`, file, path: null, badges, removal: 'Do not add this file' };
  });
  return [...kept, ...staged];
}
