import { relative, sep } from 'node:path';
import { eachFileUnder, foldersWith, openSource, unsafeBundlePathReason, type OpenSource } from '@corvelane/storage';
import type { PackagedFile } from '../packages/fingerprint.ts';
import { MANIFEST_FILE } from '../packages/read-manifest.ts';

export interface FoundPackage<Entry> {
  /** What the person sees of it. */
  readonly entry: Entry;
  /** What an installation copies. */
  readonly files: readonly PackagedFile[];
}

/** A source of plugins or themes, fetched and looked through, of which nothing is installed yet. */
export interface PackagePreview<Entry> extends OpenSource {
  readonly id: string;
  readonly packages: readonly FoundPackage<Entry>[];
}

const SUPPORTED = 'GitHub, GitLab, a direct archive URL, and local:/path.';

export async function previewPackages<Entry>(
  typed: string,
  skipped: ReadonlySet<string>,
  describe: (folder: string) => Promise<FoundPackage<Entry>>,
): Promise<PackagePreview<Entry>> {
  const { found, ...opened } = await openSource(typed, {
    supported: SUPPORTED,
    async find(folder) {
      const packages: FoundPackage<Entry>[] = [];
      for await (const dir of foldersWith(MANIFEST_FILE, folder, skipped)) packages.push(await describe(dir));
      return packages;
    },
  });
  return { ...opened, id: crypto.randomUUID(), packages: found };
}

/** What the workspace can keep of a folder. Tools, caches and links are no part of a package. */
export async function packagedFiles(dir: string, skipped: ReadonlySet<string>): Promise<PackagedFile[]> {
  const files: PackagedFile[] = [];
  for await (const place of eachFileUnder(dir, skipped)) {
    const path = relative(dir, place).replaceAll(sep, '/');
    if (unsafeBundlePathReason(path, skipped) === null) files.push({ path, place });
  }
  return files;
}
