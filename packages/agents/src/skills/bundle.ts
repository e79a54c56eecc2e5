// A skill is a folder. Its page "SKILL.md" says how to do a task; scripts, templates and data lie beside it.
import {
  SKILL_FILE_NAME,
  skillsDirOf,
  textField,
  type DefinitionScope,
  type Skill,
  type TreeNode,
} from '@corvelane/protocol';
import { readFrontmatter, writePage } from '@corvelane/storage';
import { nodesIn } from '../workspace-tree.ts';
import type { LoadedSkill } from './loaded-skill.ts';

/** A skill as it was found: its page is not read yet. */
export interface SkillBundle extends Pick<Skill, 'key' | 'path' | 'files' | 'pluginId'> {
  markdown: string;
}

/** A page whose frontmatter cannot be read still makes a skill, with all of its text as instructions. */
export function parseSkill({ markdown, ...bundle }: SkillBundle): LoadedSkill {
  const { key } = bundle;
  try {
    const { data, content } = readFrontmatter(markdown);
    const description = textField(data, 'description') ?? '';
    return { ...bundle, name: textField(data, 'name') || key, description, body: content.trim() };
  } catch {
    return { ...bundle, name: key, description: '', body: markdown };
  }
}

export const bundleRootOf = ({ path }: Pick<Skill, 'path'>): string => path.slice(0, path.lastIndexOf('/'));

/** What a skill ships beside its page, by paths within its folder. */
export const relativeFiles = (skill: Pick<Skill, 'path' | 'files'>): string[] =>
  filesInBundle(skill)
    .map(({ inside }) => inside)
    .filter((inside) => inside !== SKILL_FILE_NAME);

export function filesInBundle(skill: Pick<Skill, 'path' | 'files'>): { path: string; inside: string }[] {
  const root = `${bundleRootOf(skill)}/`;
  return skill.files.filter((path) => path.startsWith(root)).map((path) => ({ path, inside: path.slice(root.length) }));
}

/** The plugins that ship some of the skills. */
export const owningPluginIds = (skills: readonly Pick<Skill, 'pluginId'>[]): string[] =>
  [...new Set(skills.flatMap(({ pluginId }) => pluginId ?? []))].toSorted();

/** All nodes of a skill's folder that are no folders themselves. */
export const filesBelow = (folder: Pick<TreeNode, 'children'> | undefined): TreeNode[] =>
  nodesIn(folder?.children ?? []).filter(({ kind }) => kind !== 'directory');

/** Where a skill's page is, or goes when there is none yet. */
export const skillFilePath = (
  key: string,
  skills: readonly LoadedSkill[],
  scope: DefinitionScope = 'workspace',
): string => skills.find((skill) => skill.key === key)?.path ?? `${skillsDirOf(scope)}/${key}/${SKILL_FILE_NAME}`;

/** Everything else that the frontmatter says stays. */
export function updateSkillMarkdown(
  current: string,
  { name, description, body }: Pick<LoadedSkill, 'name' | 'description' | 'body'>,
): string {
  return writePage({ ...frontmatterOf(current), name, description }, `${body.trimEnd()}\n`);
}

function frontmatterOf(markdown: string): object {
  try {
    return readFrontmatter(markdown).data;
  } catch {
    return {};
  }
}
