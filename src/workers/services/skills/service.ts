import type { Service } from '../../workspace/workspace.ts';
import { IMPORT_PREVIEW_TTL_MS } from '../preview-cache.ts';
import { allSkills } from './all-skills.ts';
import { createSkillHandlers } from './handlers.ts';

/** The public directory that skills are searched in. */
const SKILLS_DIRECTORY = 'https://skills.sh';

/** The skills of a workspace, and how new ones come into it. */
export const skills: Service = {
  handlers: (workspace) =>
    createSkillHandlers({
      engine: workspace.engine,
      actor: workspace.person,
      skills: () => allSkills(workspace),
      previewTtlMs: IMPORT_PREVIEW_TTL_MS,
      directory: process.env['CORVELANE_SKILLS_DIRECTORY'] || SKILLS_DIRECTORY,
    }),
};
