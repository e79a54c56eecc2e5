/*
 * Gathers the snippets and decorations that enabled plugins declare in their manifests for the
 * page editor. The listing picks the candidates, a second read through `plugins.trusted` decides
 * whether a plugin counts, and contributed() turns a declared path into checked data. A file that
 * fails puts its plugin into `broken` with a sentence, and the loop goes on with the next one.
 */
import { errorMessage } from '@corvelane/protocol/model/plugins/plugin-errors';
import {
  PluginSnippetsFile,
  type PluginEditorBreakage,
  type PluginEditorContribution,
} from '@corvelane/protocol/model/plugins/plugin-editor';
import { firstIssueSentence } from '@corvelane/protocol/util/problem';
import type { z } from '@corvelane/protocol/util/schema';
import { parseJson } from '@corvelane/storage';
import { readPluginPackageText } from '@corvelane/plugin-host/engine';
import type { Plugins } from '../plugins.ts';

type Contributed = Pick<PluginEditorContribution, 'snippets' | 'decorations'>;

/** What enabled plugins add to the page editor without running code. */
export async function editorContributions(
  plugins: Plugins,
): Promise<{ plugins: PluginEditorContribution[]; broken: PluginEditorBreakage[] }> {
  const contributions: PluginEditorContribution[] = [];
  const broken: PluginEditorBreakage[] = [];
  for (const { name: pluginId, manifest: seen } of await plugins.listed.list()) {
    if (!seen?.contributes?.editor) continue;
    /* oxlint-disable no-await-in-loop -- a large package is read whole, and others have work to do as well */
    const found = await plugins.trusted.read(pluginId);
    const editor = found?.manifest?.contributes?.editor;
    // Paths and status come from the second read, not from the listing. A plugin that is gone,
    // declares no editor part or is not enabled is left out without an entry in `broken`.
    if (!found || !editor || plugins.grants.status(found).code !== 'enabled') continue;
    // Its regular expressions take long to load.
    const { PluginDecorationsFile } = await import('@corvelane/protocol/model/plugins/plugin-decorations');
    try {
      // Both files have to pass: if the decorations throw, the snippets already read are dropped
      // too, so one pass never puts a plugin into both lists.
      const files: Contributed = {
        snippets: await contributed(plugins, pluginId, editor.snippets, PluginSnippetsFile),
        decorations: await contributed(plugins, pluginId, editor.decorations, PluginDecorationsFile),
      };
      contributions.push({ pluginId, ...files, suggest: editor.suggest === true });
    } catch (error) {
      broken.push({ pluginId, sentence: errorMessage(error) });
    }
    /* oxlint-enable no-await-in-loop */
  }
  return { plugins: contributions, broken };
}

async function contributed<T>(
  { neighbours }: Plugins,
  pluginId: string,
  path: string | undefined,
  schema: z.ZodType<T[]>,
): Promise<T[]> {
  // A path left out of the manifest is no error and gives an empty list; a named file that is
  // absent throws below.
  if (path === undefined) return [];
  const text = await readPluginPackageText(neighbours, pluginId, path).catch((error: unknown) => {
    throw new Error(`“${path}” could not be read: ${errorMessage(error)}`);
  });
  if (text === null) throw new Error(`“${path}” is not a file in this plugin`);
  const json = parseJson(text);
  if (!json.ok) throw new Error(`“${path}” is not valid JSON`);
  const problem = firstIssueSentence(schema, json.value);
  if (problem !== undefined) throw new Error(`“${path}” is not valid: ${problem}`);
  return schema.parse(json.value);
}
