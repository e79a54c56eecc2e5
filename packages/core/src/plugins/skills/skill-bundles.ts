/*
 * Gathers the skills that enabled plugins ship, at most one for each key. Each folder that a
 * manifest declares is mapped to a path in the plugin store, given a key and searched for its
 * skill file. A folder without a valid key or a readable skill file yields null and is left out,
 * so the others still count.
 */
import { SKILL_FILE_NAME } from '@corvelane/protocol';
import { pluginPackagePath } from '@corvelane/protocol/model/plugins/plugin-package-paths';
import { isSkillKey, skillKeyFrom } from '@corvelane/protocol/util/skill-keys';
import type { Plugins } from '../plugins.ts';

/** A skill that a plugin ships. Its paths are those of the plugin store. */
interface PluginSkill {
  readonly pluginId: string;
  readonly key: string;
  readonly path: string;
  readonly files: string[];
  readonly markdown: string;
}

/** The skills of enabled plugins, sorted by key. */
export async function pluginSkills({ trusted, grants, engine }: Plugins): Promise<PluginSkill[]> {
  const skills = new Map<string, PluginSkill>();
  for (const found of await trusted.list()) {
    if (!found.manifest?.skills || grants.status(found).code !== 'enabled') continue;
    for (const folder of found.manifest.skills) {
      // oxlint-disable-next-line no-await-in-loop -- hardly ever more than one
      const skill = await skillIn(engine.pluginPackages, found.name, folder);
      // The first in the order of the list keeps a shared key: plugin "a" with folder "b-c" and
      // plugin "a-b" with folder "c" both ask for "a-b-c".
      if (skill && !skills.has(skill.key)) skills.set(skill.key, skill);
    }
  }
  return [...skills.values()].toSorted((a, b) => a.key.localeCompare(b.key));
}

async function skillIn(
  packages: Plugins['engine']['pluginPackages'],
  pluginId: string,
  declared: string,
): Promise<PluginSkill | null> {
  const folder = pluginPackagePath(pluginId, declared);
  // A null folder makes this text end in "undefined", which could pass for a key, so the null test
  // below is needed as well.
  const key = skillKeyFrom(`${pluginId}-${folder?.slice(folder.lastIndexOf('/') + 1)}`);
  if (folder === null || !isSkillKey(key)) return null;
  const path = `${folder}/${SKILL_FILE_NAME}`;
  const files = (await packages.walk(folder)).filter(({ kind }) => kind === 'file').map((file) => file.path);
  if (!files.includes(path)) return null;
  const markdown = await packages.read(path).catch(() => null);
  return markdown === null ? null : { pluginId, key, path, files, markdown };
}
