/*
 * Turns folders of the theme store into theme packages, which carry a store, a folder and a way to
 * address their files. Listing demands a manifest file, while finding by name checks only the
 * name's form.
 */
import { cvlThemeAssetUrl } from '@corvelane/protocol/model/paths/asset-urls';
import { ThemeFolderName } from '@corvelane/protocol/model/plugins/themes';
import type { FolderStore } from '@corvelane/storage';
import { MANIFEST_FILE } from '../plugins/packages/read-manifest.ts';
import type { ThemePackage } from './theme-package.ts';

/** Begins the names of themes that plugins bring. */
export const PLUGIN_THEME_PREFIX = 'plugin:';

const installedTheme = (store: FolderStore, name: string): ThemePackage => ({
  name,
  store,
  folder: name,
  addressOf: (path) => cvlThemeAssetUrl(name, path),
});

export async function installedThemes(store: FolderStore): Promise<ThemePackage[]> {
  const folders = (await store.readDir()).filter(({ path }) => !path.startsWith(PLUGIN_THEME_PREFIX));
  // Promise.all keeps the order of the folders, so the filter below can match answers by index.
  const hasManifest = await Promise.all(folders.map(({ path }) => store.exists(`${path}/${MANIFEST_FILE}`)));
  const names = folders.filter((_, at) => hasManifest[at]).map(({ path }) => path);
  return names.toSorted().map((name) => installedTheme(store, name));
}

/**
 * A well-formed name gets a package even if no such folder exists; whoever reads from it must
 * expect that.
 */
export function findInstalledTheme(store: FolderStore, name: string): ThemePackage | null {
  return ThemeFolderName.safeParse(name).success ? installedTheme(store, name) : null;
}
