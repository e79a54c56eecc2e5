/*
 * Gives the skill loader two ways to read, the engine's tree and its pages, adds the skills that
 * plugins bring, and keeps no result, so a second call reads everything again.
 */
import { loadSkills } from '@corvelane/agents/skills/load';
import type { LoadedSkill } from '@corvelane/agents/skills/loaded-skill';
import type { Workspace } from '../../workspace/workspace.ts';

/** Every skill there is now, but the built-in ones. */
export async function allSkills({ engine, plugins }: Pick<Workspace, 'engine' | 'plugins'>): Promise<LoadedSkill[]> {
  const reading = {
    'workspace.tree': async ({ namespace }: { namespace?: 'content' | 'team' | 'user' }) => ({
      tree: await engine.tree(namespace),
    }),
    'page.read': ({ path }: { path: string }) => engine.pageRead(path),
  };
  return loadSkills(reading, await plugins.skillBundles());
}
