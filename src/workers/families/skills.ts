import { IMPORT_PREVIEW_TTL_MS } from '../open-workspace.ts';
import type { HandlerFamily } from '../workspace.ts';
import { allSkills } from './skills/all-skills.ts';
import { createSkillHandlers } from './skills/handlers.ts';

/** The public directory that skills are searched in. */
const SKILLS_DIRECTORY = 'https://skills.sh';

/** The skills of a workspace, and how new ones come into it. */
export const skillFamily: HandlerFamily = (workspace) =>
  createSkillHandlers({
    engine: workspace.engine,
    actor: workspace.settings.user,
    skills: () => allSkills(workspace),
    previewTtlMs: IMPORT_PREVIEW_TTL_MS,
    directory: process.env['CORVELANE_SKILLS_DIRECTORY'] || SKILLS_DIRECTORY,
  });
