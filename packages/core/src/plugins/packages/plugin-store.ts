import { PluginFolderName } from '@corvelane/protocol/model/plugins/plugin-ids';
import type { PluginManifest, PluginRow } from '@corvelane/protocol/model/plugins/plugins';
import type { FolderStore } from '@corvelane/storage';
import { fingerprintFolder, type FingerprintCache } from './fingerprint.ts';
import { readManifest } from './read-manifest.ts';
import { pluginRunsProgram } from './runs-program.ts';

/** One folder of the plugin store. What is broken about it stands in `error`. */
export type PluginPackage = Pick<PluginRow, 'name' | 'manifest' | 'fingerprint' | 'error' | 'runsProgram'>;

const BAD_NAME =
  'Its folder name must be letters, digits, dots, dashes or underscores, starting with a letter or digit.';
const UNREADABLE = 'Some of its files could not be read.';

/** The plugin packages of a workspace, as they lie on the disk at the moment. */
export class PluginStore {
  readonly #packages: FolderStore;
  readonly #cache: FingerprintCache | null;

  constructor(packages: FolderStore, cache: FingerprintCache | null) {
    this.#packages = packages;
    this.#cache = cache;
  }

  async list(): Promise<PluginPackage[]> {
    const names = (await this.#packages.readDir()).filter(({ kind }) => kind === 'directory').map(({ path }) => path);
    const found: PluginPackage[] = [];
    // oxlint-disable-next-line no-await-in-loop -- a large package is read whole, and others have work to do as well
    for (const name of names.toSorted()) found.push(await this.#describe(name));
    return found;
  }

  /** Null when there is no package of that name. */
  async read(name: string): Promise<PluginPackage | null> {
    return (await this.#packages.named(name)) ? this.#describe(name) : null;
  }

  /** Without a look at the other files. */
  async manifest(name: string): Promise<PluginManifest | null> {
    if (!PluginFolderName.safeParse(name).success) return null;
    return (await readManifest(this.#readIn(name))).manifest ?? null;
  }

  async #describe(name: string): Promise<PluginPackage> {
    if (!PluginFolderName.safeParse(name).success) return { name, error: BAD_NAME };
    const read = this.#readIn(name);
    const { manifest, error } = await readManifest(read);
    if (!manifest) return { name, error };
    const known = { name, manifest, runsProgram: await pluginRunsProgram(manifest.connectors, read) };
    const folder = this.#packages.abs(name);
    try {
      const fingerprint = await (this.#cache?.of(name, folder) ?? fingerprintFolder(folder));
      return { ...known, fingerprint };
    } catch {
      return { ...known, error: UNREADABLE };
    }
  }

  #readIn(name: string): (path: string) => Promise<string> {
    return (path) => this.#packages.read(`${name}/${path}`);
  }
}

/** Reads all files of a package each time, as every decision must that lets something of it take effect. */
export class TrustedPluginStore extends PluginStore {
  /** No store with a cache can stand in for it. */
  readonly isTrusted = true;

  constructor(packages: FolderStore) {
    super(packages, null);
  }
}
