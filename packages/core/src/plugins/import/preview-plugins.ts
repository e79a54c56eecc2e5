import { readFile } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import type { PluginImportEntry } from '@corvelane/protocol/ipc/import-entries';
import { installSheet } from '@corvelane/protocol/model/plugins/permission-sentences';
import {
  eachFileUnder,
  foldersWith,
  openSource,
  PLUGIN_SKIP_DIRS,
  unsafeBundlePathReason,
  type OpenSource,
} from '@corvelane/storage';
import { fingerprintFiles, type PackagedFile } from '../packages/fingerprint.ts';
import { MANIFEST_FILE, readManifest } from '../packages/read-manifest.ts';
import { pluginRunsProgram } from '../packages/runs-program.ts';

export interface FoundPlugin {
  /** What the person sees of it. */
  readonly entry: PluginImportEntry;
  /** What an installation copies. */
  readonly files: readonly PackagedFile[];
}

/** A source of plugins, fetched and looked through, of which nothing is installed yet. */
export interface PluginImportPreview extends OpenSource {
  readonly id: string;
  readonly plugins: readonly FoundPlugin[];
}

const SUPPORTED = 'GitHub, GitLab, a direct archive URL, and local:/path.';

export async function previewPlugins(
  typed: string,
  isInstalled: (name: string) => Promise<boolean>,
): Promise<PluginImportPreview> {
  const { found, ...opened } = await openSource(typed, {
    supported: SUPPORTED,
    async find(folder) {
      const plugins: FoundPlugin[] = [];
      for await (const dir of foldersWith(MANIFEST_FILE, folder, PLUGIN_SKIP_DIRS)) {
        plugins.push(await describe(dir, isInstalled));
      }
      return plugins;
    },
  });
  return { ...opened, id: crypto.randomUUID(), plugins: found };
}

async function describe(dir: string, isInstalled: (name: string) => Promise<boolean>): Promise<FoundPlugin> {
  const read = (path: string): Promise<string> => readFile(join(dir, path), 'utf8');
  const { manifest, error } = await readManifest(read);
  if (!manifest) {
    const name = basename(dir);
    const entry = { id: name, name, version: '', description: '', replaces: await isInstalled(name), error };
    return { entry, files: [] };
  }
  const { id, name, version, description, permissions } = manifest;
  const files = await packagedFiles(dir);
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

/** What the workspace can keep of a folder. Tools, caches and links are no part of a package. */
export async function packagedFiles(dir: string): Promise<PackagedFile[]> {
  const files: PackagedFile[] = [];
  for await (const place of eachFileUnder(dir, PLUGIN_SKIP_DIRS)) {
    const path = relative(dir, place).replaceAll(sep, '/');
    if (unsafeBundlePathReason(path, PLUGIN_SKIP_DIRS) === null) files.push({ path, place });
  }
  return files;
}
