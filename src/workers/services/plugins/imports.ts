/*
 * Ties the general look, choose and install sequence to the plugin packages of a workspace and
 * offers it as two engine handlers.
 */
import { installPlugins } from '@corvelane/core/plugins/import/install-plugins';
import { previewPlugins } from '@corvelane/core/plugins/import/preview-plugins';
import type { Plugins } from '@corvelane/core/plugins/plugins';
import type { EngineHandlers } from '@corvelane/protocol';
import { packageImports } from '../package-imports.ts';

/** How plugins come into a workspace. Nothing that is installed runs before the person allows it. */
export function pluginImportHandlers({ engine: { pluginPackages, installs } }: Plugins) {
  // Both handlers must share this instance, because a preview waits in it under the id that the
  // import names. The id works once: a second import with it answers a count of 0.
  const imports = packageImports({
    look: (source) => previewPlugins(source, (name) => pluginPackages.exists(name)),
    nothingFound: 'No plugin package was found in that folder.',
    install: (preview, chosen) => installPlugins(preview, chosen, pluginPackages),
    record: (name, source) => installs.recordPlugin(name, source),
  });
  return {
    'plugin.importPreview': ({ source }) => imports.preview(source),
    'plugin.import': ({ id, pluginIds }) => imports.install(id, pluginIds),
  } satisfies Partial<EngineHandlers>;
}
