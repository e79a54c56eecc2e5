import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ConnectorId } from '@corvelane/protocol';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { KeptConnectors } from '../kept-connectors.ts';

/** Begins the names of folders that are no connector's place yet, or any more. */
export const BESIDE = '.';

export interface BundleHost {
  /** Holds the unpacked bundles, each in a folder of its connector's id. */
  readonly connectorsDir: string;
  readonly kept: KeptConnectors;
  readonly pushSecrets: () => Promise<void>;
}

export const removeBundle = (connectorsDir: string, id: ConnectorId): Promise<void> =>
  rm(join(connectorsDir, id), { recursive: true, force: true });

/** Removes bundles that the person only looked at, and what an end in the middle of an installation left. */
export async function tidyBundles({ connectorsDir, kept: { device } }: Omit<BundleHost, 'pushSecrets'>): Promise<void> {
  const names = await readdir(connectorsDir).catch(() => []);
  const { bundles, consent } = await device.read();
  const leftOver = names.filter((name) => {
    const bundle = ownEntry(bundles, name);
    return name.startsWith(BESIDE) || (bundle !== undefined && consent[name]?.bundle !== bundle);
  });
  await Promise.all(leftOver.map((name) => removeBundle(connectorsDir, name)));
  await device.change((state) => {
    for (const name of leftOver) delete state.bundles[name];
  });
}
