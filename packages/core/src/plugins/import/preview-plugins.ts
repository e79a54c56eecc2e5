/*
 * Describes the plugins in a source before any is installed. previewPlugins() leaves fetching and
 * searching to previewPackages(), which calls describe() for each folder with a manifest; the
 * result pairs an entry for the person with the files that an installation copies.
 */
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { PluginImportEntry } from '@corvelane/protocol/ipc/import-entries';
import { installSheet } from '@corvelane/protocol/model/plugins/permission-sentences';
import { PLUGIN_SKIP_DIRS } from '@corvelane/storage';
import { fingerprintFiles } from '../packages/fingerprint.ts';
import { readManifest } from '../packages/read-manifest.ts';
import { pluginRunsProgram } from '../packages/runs-program.ts';
import { packagedFiles, previewPackages, type FoundPackage, type PackagePreview } from './preview-packages.ts';

export type PluginImportPreview = PackagePreview<PluginImportEntry>;

export const previewPlugins = (
  typed: string,
  isInstalled: (name: string) => Promise<boolean>,
): Promise<PluginImportPreview> => previewPackages(typed, PLUGIN_SKIP_DIRS, (dir) => describe(dir, isInstalled));

async function describe(
  dir: string,
  isInstalled: (name: string) => Promise<boolean>,
): Promise<FoundPackage<PluginImportEntry>> {
  const read = (path: string): Promise<string> => readFile(join(dir, path), 'utf8');
  const { manifest, error } = await readManifest(read);
  // A package without a usable manifest is still shown, under its folder's name and with the
  // error. It has no files, and installPlugins() skips entries with an error.
  if (!manifest) {
    const name = basename(dir);
    const entry = { id: name, name, version: '', description: '', replaces: await isInstalled(name), error };
    return { entry, files: [] };
  }
  const { id, name, version, description, permissions } = manifest;
  // Copying and fingerprint use this same list, so what the source holds besides does not change
  // the digest.
  const files = await packagedFiles(dir, PLUGIN_SKIP_DIRS);
  return {
    files,
    entry: {
      id,
      name,
      version,
      description,
      replaces: await isInstalled(id),
      sheet: installSheet(manifest, await pluginRunsProgram(manifest.connectors, read)),
      ...(permissions && { permissions }),
      fingerprint: await fingerprintFiles(files),
    },
  };
}
