/*
 * Builds theme packages out of plugin manifests. The list goes through the store with the
 * fingerprint cache, while a lookup by name goes through the one that reads the package's files
 * each time. Both end in `themeOf`, which yields a theme only while the grants call the package
 * enabled.
 */
import { cvlPluginAssetUrl } from '@corvelane/protocol/model/paths/asset-urls';
import { pluginPackageRelativePath } from '@corvelane/protocol/model/plugins/plugin-ids';
import { PLUGIN_THEME_PREFIX } from '../themes/installed-themes.ts';
import type { ThemePackage } from '../themes/theme-package.ts';
import type { PluginPackage } from './packages/plugin-store.ts';
import type { Plugins } from './plugins.ts';

type Source = Pick<Plugins, 'engine' | 'grants' | 'listed' | 'trusted'>;

/** The themes that plugins bring, as long as those are enabled on this computer. */
export async function pluginThemes(plugins: Source): Promise<ThemePackage[]> {
  const themes = (await plugins.listed.list()).flatMap((found) => themeOf(plugins, found) ?? []);
  return themes.toSorted((a, b) => a.name.localeCompare(b.name));
}

/** Nothing either once the plugin's files are others than those approved. */
export async function findPluginTheme(plugins: Source, name: string): Promise<ThemePackage | null> {
  // "plugin:shelf/themes/night" gives the id "shelf"; a name without a slash, or with nothing
  // before it, gives none.
  const [, id] = /^plugin:([^/]+)\//.exec(name) ?? [];
  const found = id === undefined ? null : await plugins.trusted.read(id);
  const theme = found && themeOf(plugins, found);
  // The name is built again from the manifest and compared, so "plugin:shelf/themes" finds nothing
  // if the theme lies in "themes/night".
  return theme?.name === name ? theme : null;
}

function themeOf({ engine, grants }: Source, found: PluginPackage): ThemePackage | null {
  const { name: id, manifest } = found;
  const folder = manifest?.theme === undefined ? null : pluginPackageRelativePath(manifest.theme);
  if (!manifest || folder === null || grants.status(found).code !== 'enabled') return null;
  return {
    name: `${PLUGIN_THEME_PREFIX}${id}/${folder}`,
    plugin: { id, name: manifest.name },
    store: engine.pluginPackages,
    folder: `${id}/${folder}`,
    addressOf: (path) => cvlPluginAssetUrl(id, `${folder}/${path}`),
  };
}
