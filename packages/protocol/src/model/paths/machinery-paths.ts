// The fixed places of agents, skills, connectors, tasks, memory and projects.
import { folderPagePath } from './folder-pages.ts';
import { isPageDirectlyIn, isPagePath, isUnderFolder, withoutTrailingSlash } from './paths.ts';
import type { DefinitionScope } from '../vocabulary.ts';

export const AGENTS_DIR = 'team:Agents';
export const PERSONAL_AGENTS_DIR = 'user:Agents';
export const SKILLS_DIR = 'team:Skills';
export const PERSONAL_SKILLS_DIR = 'user:Skills';
export const INTEGRATIONS_DIR = 'team:Integrations';
export const PERSONAL_INTEGRATIONS_DIR = 'user:Integrations';
export const TASKS_DIR = 'team:Tasks';
export const TEMPLATES_DIR = 'team:Templates';
export const MEMORY_ROOT = 'team:Agents/memory';
export const PERSONAL_MEMORY_ROOT = 'user:Agents/memory';
export const SKILL_FILE_NAME = 'SKILL.md';
/** Where a new project's folder is made when none is given. */
export const PROJECTS_DIR = 'Projects';
export const DEFINITION_OF_DONE_FILE = 'Definition of done.md';
export const PROJECT_NOTES_DIR = 'Notes';
export const PROJECT_ATTACHMENTS_DIR = 'Attachments';

const inScope =
  (workspace: string, personal: string) =>
  (scope: DefinitionScope): string =>
    scope === 'personal' ? personal : workspace;
export const agentsDirOf = inScope(AGENTS_DIR, PERSONAL_AGENTS_DIR);
export const skillsDirOf = inScope(SKILLS_DIR, PERSONAL_SKILLS_DIR);
export const integrationsDirOf = inScope(INTEGRATIONS_DIR, PERSONAL_INTEGRATIONS_DIR);

export const isAgentPath = (path: string): boolean =>
  isPageDirectlyIn(AGENTS_DIR, path) || isPageDirectlyIn(PERSONAL_AGENTS_DIR, path);
export const isIntegrationPath = (path: string): boolean =>
  isPageDirectlyIn(INTEGRATIONS_DIR, path) || isPageDirectlyIn(PERSONAL_INTEGRATIONS_DIR, path);
export const isTaskPath = (path: string): boolean => path.startsWith(`${TASKS_DIR}/`) && isPagePath(path);

/** Whether a file added to a skill would take the place of its page, as it does on disks that ignore letter case. */
export const replacesSkillPage = (name: string): boolean => name.toLowerCase() === SKILL_FILE_NAME.toLowerCase();

export const skillsDirHolding = (path: string): string | undefined =>
  [SKILLS_DIR, PERSONAL_SKILLS_DIR].find((dir) => path.startsWith(`${dir}/`));

/** The key of a skill whose own folder this path is. */
export function skillFolderKey(path: string): string | undefined {
  const bundle = skillBundleOf(path);
  return bundle?.dir === path ? bundle.key : undefined;
}

/** The key of a skill whose defining page this path is. */
export function skillBundleKey(path: string): string | undefined {
  const bundle = skillBundleOf(path);
  return bundle && path === `${bundle.dir}/${SKILL_FILE_NAME}` ? bundle.key : undefined;
}

/** The skill that a file belongs to, wherever it lies in the skill's folder. */
export function skillBundleOf(path: string): { dir: string; key: string } | undefined {
  const dir = skillsDirHolding(path);
  const key = dir && path.slice(dir.length + 1).split('/')[0];
  return key ? { dir: `${dir}/${key}`, key } : undefined;
}

/** Memory of a workspace that follows a cloud workspace is the person's own, apart for each cloud workspace. */
export const memoryRootOf = (cloudWorkspaceId?: string): string =>
  cloudWorkspaceId ? `${PERSONAL_MEMORY_ROOT}/${cloudWorkspaceId}` : MEMORY_ROOT;
export const memoryFolderOf = (agentId: string, cloudWorkspaceId?: string): string =>
  `${memoryRootOf(cloudWorkspaceId)}/${agentId}`;
export const isWorkspaceMemoryPath = (path: string): boolean => isUnderFolder(MEMORY_ROOT, path);
export const isMemoryPath = (path: string): boolean =>
  isWorkspaceMemoryPath(path) || isUnderFolder(PERSONAL_MEMORY_ROOT, path);

const inProject =
  (name: string) =>
  (projectFolder: string): string =>
    `${withoutTrailingSlash(projectFolder)}/${name}`;
export const definitionOfDonePath = inProject(DEFINITION_OF_DONE_FILE);
export const projectNotesDir = inProject(PROJECT_NOTES_DIR);
export const projectAttachmentsDir = inProject(PROJECT_ATTACHMENTS_DIR);
export const isProjectMachineryPath = (path: string, projectFolder: string): boolean =>
  path === folderPagePath(projectFolder) || path === definitionOfDonePath(projectFolder);
