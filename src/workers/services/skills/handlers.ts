/*
 * Answers the requests about skills: listing, reading, saving, adding files, and importing from
 * outside. A request that needs the present skills loads them anew through `skills`, so a save
 * shows in the next read. Saving and adding files first pass one check, which refuses malformed
 * keys, built-in skills and those of plugins, and yields the path of the page. An import goes
 * through a cache of previews: opened for a look, held while its files are read, then taken out to
 * be installed and discarded.
 */
import { isBuiltInSkillKey } from '@corvelane/agents/skills/built-in/index';
import {
  bundleRootOf,
  filesBelow,
  parseSkill,
  skillFilePath,
  updateSkillMarkdown,
} from '@corvelane/agents/skills/bundle';
import type { LoadedSkill } from '@corvelane/agents/skills/loaded-skill';
import { nodeAt } from '@corvelane/agents/workspace-tree';
import type { Engine } from '@corvelane/core/engine/engine';
import { installImport, readImportFile } from '@corvelane/core/skills/install-import';
import { discardImport } from '@corvelane/core/skills/preview-import';
import { writeSkillFile } from '@corvelane/core/skills/write-skill-file';
import {
  classifyFile,
  isPagePath,
  isSkillKey,
  replacesSkillPage,
  safeFileName,
  schemeOf,
  type Actor,
  type DefinitionScope,
  type EngineHandlers,
  type Skill,
  type TreeNode,
} from '@corvelane/protocol';
import { permissionDenied } from '@corvelane/protocol/model/plugins/plugin-errors';
import { typedOver } from '@corvelane/protocol/util/typed-over';
import { skillImportCache } from './import-cache.ts';

interface SkillServices {
  readonly engine: Engine;
  /** The person, as whom everything is written. */
  readonly actor: Actor;
  /** All skills there are now, but the built-in ones. */
  readonly skills: () => Promise<readonly LoadedSkill[]>;
  readonly previewTtlMs: number;
  /** The address of the public directory. */
  readonly directory: string;
}

export function createSkillHandlers({ engine, actor, skills, previewTtlMs, directory }: SkillServices) {
  const imports = skillImportCache(previewTtlMs, directory);
  const write = (path: string, bytes: Uint8Array): Promise<void> => writeSkillFile(engine, path, bytes, actor);

  /** Where the page of a skill that the person may change is, or will be. */
  async function editablePath(key: string, scope?: DefinitionScope): Promise<string> {
    if (!isSkillKey(key)) throw new Error(`not a skill key: ${key}`);
    if (isBuiltInSkillKey(key)) throw permissionDenied(`“${key}” is built into the app, so it cannot be edited`);
    const loaded = await skills();
    // Undefined covers two cases: a skill that no plugin ships, and a key that nothing uses yet.
    // Both go on to `skillFilePath`, which gets the loaded skills along with the scope, because a
    // skill that exists keeps its place whatever scope is asked for.
    const pluginId = loaded.find((skill) => skill.key === key)?.pluginId;
    if (pluginId === undefined) return skillFilePath(key, loaded, scope);
    throw permissionDenied(`“${key}” is shipped by the plugin “${pluginId}”. Update the plugin instead.`);
  }

  return {
    'skill.list': async () => ({ skills: (await skills()).map(withoutBody) }),
    'skill.read': async ({ key }) => {
      const skill = (await skills()).find((loaded) => loaded.key === key);
      if (!skill) throw new Error(`unknown skill: ${key}`);
      // A plugin's skill brings its own list of files, other skills are looked up in the workspace
      // tree. The page itself is filtered out below, since `body` already carries its text.
      const files = skill.pluginId === undefined ? await filesOf(engine, skill) : skill.files.map(packagedFile);
      return {
        skill: withoutBody(skill),
        body: skill.body,
        files: files.filter(({ path }) => path !== skill.path),
      };
    },
    'skill.save': async ({ key, scope, began, ...text }) => {
      const path = await editablePath(key, scope);
      const change = (current: string): string => {
        // Merges against the text the page has now, not the one the form was opened with. If
        // `began` and the form both say “Tidy” while the page says “Tidier”, the name was not
        // typed over and “Tidier” stays; a body that differs from `began` is written. Without
        // `began`, the present text counts as the start.
        const { name, description, body } = parseSkill({ key, path, files: [], markdown: current });
        const now = { name, description, body };
        return updateSkillMarkdown(current, typedOver(began ?? now, text, now));
      };
      if (await engine.files.exists(path)) await engine.pageChange(path, change, actor);
      else await engine.fileWrite(path, updateSkillMarkdown('', text), actor, { basedOn: '' });
      // Loaded again, so that the answer shows what the files now say. A page that the loader does
      // not take up fails the request, although it has been written by then.
      const saved = (await skills()).find((skill) => skill.key === key);
      if (!saved) throw new Error(`the skill did not load back after saving: ${key}`);
      return { skill: withoutBody(saved) };
    },
    'skill.writeFile': async ({ key, name, bytes }) => {
      const folder = bundleRootOf({ path: await editablePath(key) });
      // Cleaned before the check and the join, as both must see the final name: otherwise a name
      // could become that of the skill's page only after the check.
      const safe = safeFileName(name);
      if (replacesSkillPage(safe)) throw new Error(`${safe} is the skill’s own page. Give the file another name.`);
      const path = `${folder}/${safe}`;
      await write(path, bytes);
      return { path };
    },
    'skill.search': async ({ query }) => ({ results: await imports.search(query) }),
    'skill.importPreview': async ({ source: typed }) => {
      const { source, skills: found } = await imports.open(typed);
      return {
        source,
        skills: found.map(({ key, name, description, files }) => ({ key, name, description, files: [...files] })),
      };
    },
    'skill.importRead': async ({ source, key, file }) => ({
      text: await readImportFile(await imports.held(source), key, file),
    }),
    'skill.import': async ({ source, keys }) => {
      // From here on the preview belongs to this handler, which has to discard it even when the
      // installation throws.
      const preview = await imports.take(source);
      try {
        // Under such a key it would never be loaded.
        const builtIn = keys.filter(isBuiltInSkillKey).map((key) => `${key}: built into the app`);
        const usable = keys.filter((key) => !isBuiltInSkillKey(key));
        // Keys that are passed over reach only the log and do not fail the request; the answer
        // names what was installed.
        const { installed, skipped } = await installImport(preview, usable, write);
        for (const entry of [...builtIn, ...skipped]) console.warn(`skill import skipped ${entry}`);
        return { installed };
      } finally {
        await discardImport(preview);
      }
    },
  } satisfies Partial<EngineHandlers>;
}

function withoutBody(loaded: LoadedSkill): Skill {
  const { body: _, ...skill } = loaded;
  return skill;
}

async function filesOf(engine: Engine, skill: Skill): Promise<TreeNode[]> {
  // Only a path under `user:` is looked up in the personal tree; any other is taken to lie in the
  // team's.
  const tree = await engine.tree(schemeOf(skill.path) === 'user:' ? 'user' : 'team');
  return filesBelow(nodeAt(tree, bundleRootOf(skill)));
}

/** A plugin's files are in no tree. */
function packagedFile(path: string): TreeNode {
  const name = path.slice(path.lastIndexOf('/') + 1);
  if (isPagePath(name)) return { name, path, kind: 'page' };
  // Something classified as Markdown that is still not a page is listed without a `fileType`;
  // other files carry theirs.
  const fileType = classifyFile(name);
  return { name, path, kind: 'file', ...(fileType !== 'markdown' && { fileType }) };
}
