/*
 * Finds theme packages in a place the person typed and copies the chosen ones into the theme
 * store. previewThemes describes each folder and changes nothing in the store; its result, with
 * the files it listed, is what installThemes works from, so files are read from their places only
 * at installation.
 */
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { ThemeImportEntry } from '@corvelane/protocol/ipc/import-entries';
import { SKIP_DIRS, type FolderStore } from '@corvelane/storage';
import {
  packagedFiles,
  previewPackages,
  type FoundPackage,
  type PackagePreview,
} from '../plugins/import/preview-packages.ts';
import { readThemeManifest } from '../plugins/packages/read-manifest.ts';
import { THEME_CSS } from './theme-package.ts';

type ThemeImportPreview = PackagePreview<ThemeImportEntry>;

type IsInstalled = (name: string) => Promise<boolean>;

export const previewThemes = (typed: string, isInstalled: IsInstalled): Promise<ThemeImportPreview> =>
  previewPackages(typed, SKIP_DIRS, (dir) => describe(dir, isInstalled));

async function describe(dir: string, isInstalled: IsInstalled): Promise<FoundPackage<ThemeImportEntry>> {
  const { manifest, error } = await readThemeManifest((path) => readFile(join(dir, path), 'utf8'));
  const files = await packagedFiles(dir, SKIP_DIRS);
  const hasCss = files.some(({ path }) => path === THEME_CSS);
  if (!manifest) {
    const name = basename(dir);
    // Without a readable manifest the folder's name stands in for the theme's. The error travels
    // with the entry, and installThemes passes over an entry that has one.
    return { files, entry: { name, label: name, type: 'light', hasCss, replaces: await isInstalled(name), error } };
  }
  const { name, label, type } = manifest;
  return { files, entry: { name, label, type, hasCss, replaces: await isInstalled(name) } };
}

/** Installs the chosen themes of a preview over those of the same name, and answers their names. */
export async function installThemes(
  { packages }: ThemeImportPreview,
  chosen: readonly string[],
  themes: FolderStore,
): Promise<string[]> {
  const installed: string[] = [];
  for (const { entry, files } of packages) {
    const { name, error } = entry;
    // When two packages carry the same name, the first is installed and later ones are skipped, so
    // their files do not mix.
    if (error !== undefined || !chosen.includes(name) || installed.includes(name)) continue;
    // oxlint-disable-next-line no-await-in-loop -- a theme may hold many files, and others have work to do as well
    for (const { path, place } of files) await themes.writeBinary(`${name}/${path}`, await readFile(place));
    installed.push(name);
  }
  return installed;
}
