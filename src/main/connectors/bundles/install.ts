import { createHash, randomBytes } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { ConnectorId } from '@corvelane/protocol';
import { newConnectorId } from '@corvelane/protocol/model/connectors/connectors';
import { ownEntry } from '@corvelane/protocol/util/schema';
import { diskTroubleInWords } from '@corvelane/storage/atomic-write';
import { codeOf } from '@corvelane/storage/error-code';
import { parseJsonAs } from '@corvelane/storage/json-file';
import type { InstalledBundle } from '@corvelane/shared/bridge/connectors';
import type { KeptConnectors } from '../kept-connectors.ts';
import { BundleManifest, type ServerLaunch, type UserConfig } from './manifest.ts';
import { bundleTemplateConfig } from './template.ts';
import { unpackBundle } from './unpack.ts';

const NOT_UNPACKED = 'That file could not be unpacked as an .mcpb bundle.';
const NOT_VALID = "This bundle's manifest.json is not valid.";
const NOT_SIGNED = 'This bundle is not signed by its publisher.';
const MOST_BYTES = 1024 ** 3;
/** Begins the names of folders that are no connector's place yet, or any more. */
const BESIDE = '.';

export interface BundleToInstall {
  readonly id?: ConnectorId | undefined;
  readonly filePath: string;
  readonly userConfig?: UserConfig | undefined;
}

export interface BundleHost {
  /** Holds the unpacked bundles, each in a folder of its connector's id. */
  readonly connectorsDir: string;
  readonly kept: KeptConnectors;
  readonly pushSecrets: () => Promise<void>;
}

/** Puts a bundle in its connector's place on this device, and says how it starts. Nothing of it runs. */
export async function installBundle(
  { id = newConnectorId(), filePath, userConfig }: BundleToInstall,
  host: BundleHost,
): Promise<InstalledBundle> {
  const { connectorsDir, kept } = host;
  const folder = join(connectorsDir, id);
  const fresh = besideOf(folder);
  try {
    const { manifest, sha256 } = await unpacked(filePath, fresh);
    await takePlace(host, id, sha256, () => swap(fresh, folder));

    const held = kept.entries.of(id);
    const template = bundleTemplateConfig(manifest, { given: userConfig, holds: (name) => held.has(name) });
    const { name, version, display_name: title, server, user_config: userConfigSchema } = manifest;
    return {
      id,
      bundle: { name, version, sha256 },
      title: title || name,
      serverType: server.type,
      userConfigSchema,
      config: template && startedIn(folder, template),
      template,
      // Nothing here can tell whose signature a bundle carries, so none counts.
      warning: NOT_SIGNED,
    };
  } finally {
    await rm(fresh, { recursive: true, force: true });
  }
}

async function unpacked(filePath: string, folder: string): Promise<{ manifest: BundleManifest; sha256: string }> {
  try {
    if ((await stat(filePath)).size > MOST_BYTES) throw new Error('the file is too large');
    const archive = await readFile(filePath);
    await mkdir(folder, { recursive: true });
    await unpackBundle(archive, folder);
    const manifest = parseJsonAs(await manifestText(folder), BundleManifest);
    if (manifest.ok) return { manifest: manifest.value, sha256: createHash('sha256').update(archive).digest('hex') };
  } catch (error) {
    throw new Error(diskTroubleInWords(error) ?? NOT_UNPACKED, { cause: error });
  }
  throw new Error(NOT_VALID);
}

const manifestText = (folder: string): Promise<string> =>
  readFile(join(folder, 'manifest.json'), 'utf8').catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT') return '';
    throw error;
  });

/** What the person allowed counts for the bundle that they allowed, and the engine hears first that this is another. */
async function takePlace(
  { kept: { device }, pushSecrets }: BundleHost,
  id: ConnectorId,
  sha256: string,
  place: () => Promise<void>,
): Promise<void> {
  const before = (await device.read()).bundles[id];
  if (before !== sha256) {
    await device.change(({ bundles }) => void (bundles[id] = sha256));
    await pushSecrets();
  }
  try {
    await place();
  } catch (error) {
    await device.change(({ bundles }) => {
      if (before === undefined) delete bundles[id];
      else bundles[id] = before;
    });
    throw error;
  }
}

async function swap(fresh: string, folder: string): Promise<void> {
  const old = besideOf(folder);
  const hadOld = await rename(folder, old).then(
    () => true,
    (error: unknown) => {
      if (codeOf(error) === 'ENOENT') return false;
      throw error;
    },
  );
  try {
    await rename(fresh, folder);
  } catch (error) {
    if (hadOld) await rename(old, folder);
    throw error;
  }
  if (hadOld) await rm(old, { recursive: true, force: true });
}

const besideOf = (folder: string): string =>
  join(dirname(folder), `${BESIDE}${basename(folder)}-${randomBytes(6).toString('hex')}`);

function startedIn(folder: string, { command, args, env }: ServerLaunch): ServerLaunch {
  const placed = (text: string): string => text.replaceAll('${__dirname}', () => folder);
  return {
    command: placed(command),
    ...(args && { args: args.map(placed) }),
    ...(env && { env: Object.fromEntries(Object.entries(env).map(([name, text]) => [name, placed(text)])) }),
  };
}

export const removeBundle = (connectorsDir: string, id: ConnectorId): Promise<void> =>
  rm(join(connectorsDir, id), { recursive: true, force: true });

/** Removes bundles that were only looked at, so that the person was never asked about them, and what an end in the middle of an installation left. */
export async function tidyBundles({ connectorsDir, kept: { device } }: BundleHost): Promise<void> {
  const names = await readdir(connectorsDir).catch(() => []);
  const state = await device.read();
  const isLeftOver = (name: string): boolean => {
    const bundle = ownEntry(state.bundles, name);
    return name.startsWith(BESIDE) || (bundle !== undefined && state.consent[name]?.bundle !== bundle);
  };
  const leftOver = names.filter(isLeftOver);
  await Promise.all(leftOver.map((name) => removeBundle(connectorsDir, name)));
  await device.change(({ bundles }) => {
    for (const name of leftOver) delete bundles[name];
  });
}
