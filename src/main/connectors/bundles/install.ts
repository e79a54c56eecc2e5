/*
 * Unpacks a bundle into a temporary folder next to its final place, checks its manifest, and only
 * then swaps it in. The archive's sha256 is recorded under the connector's id and ties the
 * person's consent to exactly these bytes. The order matters: a bad archive fails before any
 * record or installed file changes, and a changed hash is recorded and pushed before the new files
 * arrive. The answer holds the template with its placeholders and the same launch with this
 * device's folder filled in.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ConnectorId } from '@corvelane/protocol';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { newConnectorId } from '@corvelane/protocol/model/connectors/connectors';
import type { InstalledBundle } from '@corvelane/shared/bridge/connectors';
import { diskTroubleInWords } from '@corvelane/storage/atomic-write';
import { parseJsonAs } from '@corvelane/storage/json-file';
import { replaceTreePath } from '@corvelane/storage/move-path';
import { BundleManifest, type ServerLaunch, type UserConfig } from './manifest.ts';
import { BESIDE, type BundleHost } from './place.ts';
import { bundleTemplateConfig } from './template.ts';
import { unpackBundle } from './unpack.ts';

const NOT_UNPACKED = 'That file could not be unpacked as an .mcpb bundle.';
const NOT_VALID = "This bundle's manifest.json is not valid.";
const NOT_SIGNED = 'This bundle is not signed by its publisher.';
/**
 * 1,073,741,824 bytes, for the archive file itself; unpackBundle has a limit of its own for the
 * unpacked size.
 */
const MOST_BYTES = 1024 ** 3;

/**
 * Without an id the bundle becomes a new connector. An undefined userConfig means that nobody was
 * asked yet, which the template treats differently from an empty one.
 */
interface BundleToInstall {
  readonly id?: ConnectorId | undefined;
  readonly filePath: string;
  readonly userConfig?: UserConfig | undefined;
}

/** Puts a bundle in its connector's place on this device, and says how it starts. Nothing of it runs. */
export async function installBundle(
  { id = newConnectorId(), filePath, userConfig }: BundleToInstall,
  host: BundleHost,
): Promise<InstalledBundle> {
  const { connectorsDir, kept } = host;
  const folder = join(connectorsDir, id);
  // For the id cnx_a this gives '.cnx_a-' and 12 hex digits. The leading dot lets tidyBundles
  // remove the folder if the process ends before the cleanup below.
  const fresh = join(connectorsDir, `${BESIDE}${id}-${randomBytes(6).toString('hex')}`);
  try {
    const { manifest, sha256 } = await unpacked(filePath, fresh);
    await takePlace(host, id, sha256, () => replaceTreePath(fresh, folder));

    // A secret that the device holds already counts as set, so a reinstall need not ask for it
    // again.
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
    // After a successful move there is nothing left here, which force accepts; after a failure
    // this removes what was unpacked.
    await rm(fresh, { recursive: true, force: true });
  }
}

async function unpacked(filePath: string, folder: string): Promise<{ manifest: BundleManifest; sha256: string }> {
  try {
    // Checked before reading, because readFile would bring the whole archive into memory.
    if ((await stat(filePath)).size > MOST_BYTES) throw new Error('the file is too large');
    const archive = await readFile(filePath);
    await mkdir(folder, { recursive: true });
    await unpackBundle(archive, folder);
    const manifest = parseJsonAs(await manifestText(folder), BundleManifest);
    // The hash covers the archive's bytes, not the unpacked files. An invalid manifest falls
    // through to the throw after the try, so the catch does not reword it as an unpacking failure.
    if (manifest.ok) return { manifest: manifest.value, sha256: createHash('sha256').update(archive).digest('hex') };
  } catch (error) {
    throw new Error(diskTroubleInWords(error) ?? NOT_UNPACKED, { cause: error });
  }
  throw new Error(NOT_VALID);
}

const manifestText = (folder: string): Promise<string> =>
  readFile(join(folder, 'manifest.json'), 'utf8').catch((error: unknown) => {
    // A bundle without a manifest is thus told as not valid, not as one that could not be
    // unpacked.
    if (errorCode(error) === 'ENOENT') return '';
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
  // An equal hash skips both the record and the push, so installing the same bundle again keeps
  // its consent.
  if (before !== sha256) {
    await device.change(({ bundles }) => void (bundles[id] = sha256));
    await pushSecrets();
  }
  try {
    await place();
  } catch (error) {
    // The files did not arrive, so the record goes back to the former hash, or away entirely if
    // there was none.
    await device.change(({ bundles }) => {
      if (before === undefined) delete bundles[id];
      else bundles[id] = before;
    });
    throw error;
  }
}

function startedIn(folder: string, { command, args, env }: ServerLaunch): ServerLaunch {
  // The replacement is a function because a plain string would have sequences such as $& in the
  // folder's path read as patterns.
  const placed = (text: string): string => text.replaceAll('${__dirname}', () => folder);
  return {
    command: placed(command),
    ...(args && { args: args.map(placed) }),
    ...(env && { env: Object.fromEntries(Object.entries(env).map(([name, text]) => [name, placed(text)])) }),
  };
}
