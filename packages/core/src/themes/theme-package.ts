import type { ThemeRow } from '@corvelane/protocol';
import type { FolderStore } from '@corvelane/storage';
import { readThemeManifest } from '../plugins/packages/read-manifest.ts';
import { resolveInsideRoot } from '../workspace/real-paths.ts';
import type { SanitizedCss } from './sanitize-css.ts';

export const THEME_CSS = 'theme.css';

/** A folder that holds a theme: installed by itself, or part of a plugin. */
export interface ThemePackage extends Pick<ThemeRow, 'name' | 'plugin'> {
  readonly store: FolderStore;
  /** Its path in the store. */
  readonly folder: string;
  /** The address under which windows load one of its files. */
  readonly addressOf: (path: string) => string;
}

export async function themeRow({ name, plugin, store, folder }: ThemePackage): Promise<ThemeRow> {
  return { name, ...(await readThemeManifest((path) => store.read(`${folder}/${path}`))), ...(plugin && { plugin }) };
}

/** The theme's own style sheet, made safe; null when it has none. */
export async function themeCss({ store, folder, addressOf }: ThemePackage): Promise<SanitizedCss | null> {
  const root = store.abs(folder);
  const isThere = async (path: string): Promise<boolean> => (await resolveInsideRoot(root, path)) !== null;
  if (!(await isThere(THEME_CSS).catch(() => false))) return null;
  const css = await store.read(`${folder}/${THEME_CSS}`);
  // Few themes bring a sheet, and reading one takes a library.
  const { sanitizeThemeCss } = await import('./sanitize-css.ts');

  const references = new Set<string>();
  sanitizeThemeCss(css, (reference) => {
    references.add(reference);
    return reference;
  });
  const addresses = new Map<string, string>();
  for (const reference of references) {
    // oxlint-disable-next-line no-await-in-loop -- they are few
    if (await isThere(reference)) addresses.set(reference, addressOf(reference));
  }
  return sanitizeThemeCss(css, (reference) => addresses.get(reference));
}
