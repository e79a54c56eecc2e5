import { installPlugins } from '@corvelane/core/plugins/import/install-plugins';
import { previewPlugins, type PluginImportPreview } from '@corvelane/core/plugins/import/preview-plugins';
import type { Plugins } from '@corvelane/core/plugins/plugins';
import type { EngineHandlers } from '@corvelane/protocol';
import { closeSource } from '@corvelane/storage';
import { IMPORT_PREVIEW_TTL_MS, PreviewCache } from '../preview-cache.ts';

/** How plugins come into a workspace. Nothing that is installed runs before the person allows it. */
export function pluginImportHandlers({ engine: { pluginPackages, installs } }: Plugins) {
  const waiting = new Map<string, PluginImportPreview>();
  const discard = async (preview: PluginImportPreview): Promise<void> => {
    waiting.delete(preview.id);
    await closeSource(preview);
  };
  const latest = new PreviewCache(IMPORT_PREVIEW_TTL_MS, discard);
  return {
    'plugin.importPreview': async ({ source }) => {
      const preview = await previewPlugins(source, (name) => pluginPackages.exists(name));
      waiting.set(preview.id, preview);
      latest.put(preview.source, preview);
      const { id, plugins } = preview;
      const entries = plugins.map(({ entry }) => entry);
      return entries.length > 0
        ? { id, entries }
        : { id, entries, error: 'No plugin package was found in that folder.' };
    },
    'plugin.import': async ({ id, pluginIds }) => {
      const preview = waiting.get(id);
      if (!preview) return { count: 0 };
      // Nobody else may take it, or clear its files away, from now on.
      waiting.delete(id);
      if (latest.peek(preview.source) === preview) latest.take(preview.source);
      try {
        const installed = await installPlugins(preview, pluginIds, pluginPackages);
        // oxlint-disable-next-line no-await-in-loop -- they are entries of one file
        for (const name of installed) await installs.recordPlugin(name, preview.source);
        return { count: installed.length };
      } finally {
        await closeSource(preview);
      }
    },
  } satisfies Partial<EngineHandlers>;
}
