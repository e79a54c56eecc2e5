/*
 * Collects skills from the workspace tree and from plugins into one map by key, where the first to
 * claim a key keeps it. Scope folders are walked before the plugin bundles, and a built-in key is
 * never free. Each page is read and parsed before the next folder is looked at, so later checks
 * see every earlier claim.
 */
import { DefinitionScope, isSkillKey, SKILL_FILE_NAME, skillsDirOf, type EngineClient } from '@corvelane/protocol';
import { machineryTree } from '../workspace-tree.ts';
import { isBuiltInSkillKey } from './built-in/index.ts';
import { filesBelow, parseSkill, type SkillBundle } from './bundle.ts';
import type { LoadedSkill } from './loaded-skill.ts';

type Reading = Pick<EngineClient, 'workspace.tree' | 'page.read'>;

const { compare } = new Intl.Collator();

/** All skills but the built-in ones. Of one key, the workspace's counts before the person's, and both before a plugin's. */
export async function loadSkills(engine: Reading, fromPlugins: readonly SkillBundle[] = []): Promise<LoadedSkill[]> {
  const tree = await machineryTree(engine);
  const skills = new Map<string, LoadedSkill>();
  const free = (key: string): boolean => !skills.has(key) && !isBuiltInSkillKey(key);
  for (const scope of DefinitionScope.options) {
    // A scope without a skills folder adds nothing.
    const dir = tree.find(({ path }) => path === skillsDirOf(scope));
    for (const folder of dir?.children ?? []) {
      const key = folder.name;
      if (!isSkillKey(key) || !free(key)) continue;
      const files = filesBelow(folder).map(({ path }) => path);
      const path = `${folder.path}/${SKILL_FILE_NAME}`;
      // A folder without its page is no skill, and its key stays free for a later scope or a
      // plugin.
      if (!files.includes(path)) continue;
      const markdown = await readablePage(engine, path);
      if (markdown !== null) skills.set(key, parseSkill({ key, path, files, markdown }));
    }
  }
  for (const bundle of fromPlugins) {
    if (free(bundle.key)) skills.set(bundle.key, parseSkill(bundle));
  }
  // Sorted by key, so the result does not show which source a skill came from.
  return [...skills.values()].toSorted((a, b) => compare(a.key, b.key));
}

/** A page that cannot be read leaves its key to the next place. */
const readablePage = (engine: Reading, path: string): Promise<string | null> =>
  engine['page.read']({ path }).then(
    ({ markdown }) => markdown,
    () => null,
  );
