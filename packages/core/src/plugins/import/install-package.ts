import { readFile, stat, utimes } from 'node:fs/promises';
import { relative, sep } from 'node:path';
import { RpcError } from '@corvelane/protocol';
import { INSTALL_INCOMPLETE, STAGING_LOST } from '@corvelane/protocol/ipc/refusal-codes';
import { eachFileUnder, type FolderStore } from '@corvelane/storage';
import type { PackagedFile } from '../packages/fingerprint.ts';
import { dropDisplaced, STAGING_PREFIX } from './interrupted.ts';

/**
 * Copies a package into a store of packages. It is put together aside and takes its place, and that of an older one, in one
 * step, so nobody ever finds half a package. `count` sees each file's size and may stop it.
 */
export async function installPackage(
  store: FolderStore,
  name: string,
  files: readonly PackagedFile[],
  count: (size: number) => void,
): Promise<void> {
  const staging = STAGING_PREFIX + crypto.randomUUID();
  const prepared = `${staging}/${name}`;
  await store.mkdirp(prepared);
  try {
    const staged = new Map<string, number>();
    for (const { path, place } of files) {
      /* oxlint-disable no-await-in-loop -- one file after the other, so that the limits hold */
      count((await stat(place)).size);
      const bytes = await readFile(place);
      await renewClaim(store, staging);
      await store.writeBinary(`${prepared}/${path}`, bytes);
      staged.set(path, bytes.length);
      /* oxlint-enable no-await-in-loop */
    }
    await renewClaim(store, staging);
    const mismatch = firstMismatch(staged, await sizesIn(store.abs(prepared)));
    if (mismatch) throw new RpcError(`${name} did not install completely: ${mismatch}.`, INSTALL_INCOMPLETE);
    if (await store.exists(name)) await dropDisplaced(store, name);
    await store.replaceTree(prepared, name);
  } finally {
    await store.deleteTree(staging).catch(() => undefined);
  }
}

/** Folders that nobody has touched for long are taken for leftovers of a crash. */
async function renewClaim(store: FolderStore, staging: string): Promise<void> {
  const now = new Date();
  await utimes(store.abs(staging), now, now).catch((cause: unknown) => {
    console.warn('the folder of an installation is gone', cause);
    throw new RpcError(
      'The folder this install was staging into was removed before it landed. Installing it again should work.',
      STAGING_LOST,
    );
  });
}

async function sizesIn(folder: string): Promise<Map<string, number>> {
  const sizes = new Map<string, number>();
  for await (const place of eachFileUnder(folder, new Set())) {
    sizes.set(relative(folder, place).replaceAll(sep, '/'), (await stat(place)).size);
  }
  return sizes;
}

function firstMismatch(staged: ReadonlyMap<string, number>, found: ReadonlyMap<string, number>): string | undefined {
  for (const [path, size] of staged) {
    const now = found.get(path);
    if (now === undefined) return `${path} is missing`;
    if (now !== size) return `${path} is ${now} bytes, not the ${size} that were staged`;
  }
  const extra = [...found.keys()].find((path) => !staged.has(path));
  return extra === undefined ? undefined : `${extra} was never staged`;
}
