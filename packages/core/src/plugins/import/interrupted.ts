// Packages are installed, replaced and removed by renaming whole folders. Names that begin with a dot are on their way in
// or out, and a crash may leave them so.
import { readdir } from 'node:fs/promises';
import { displacedFrom, type FolderStore } from '@corvelane/storage';

export const STAGING_PREFIX = '.installing-';
const REMOVAL_PREFIX = '.removing-';

/** Gone in one step: a crash leaves the whole package or none of it. */
export async function removePackage(store: FolderStore, name: string): Promise<void> {
  await dropDisplaced(store, name);
  if (!(await store.exists(name))) return;
  const going = REMOVAL_PREFIX + crypto.randomUUID();
  await store.move(name, going);
  await store.deleteTree(going).catch((error: unknown) => console.warn(`${going} could not be deleted`, error));
}

/** Older packages of a name that has a newer one, which must never come back in its place. */
export async function dropDisplaced(store: FolderStore, name: string): Promise<void> {
  const left = (await namesIn(store)).filter((entry) => displacedFrom(entry) === name);
  await Promise.all(left.map((entry) => store.deleteTree(entry)));
}

/** Puts packages back that were being replaced when the application ended, and clears the rest away. */
export async function settleInterrupted(store: FolderStore, staleMs: number): Promise<void> {
  for (const name of await namesIn(store)) {
    // oxlint-disable-next-line no-await-in-loop -- of two with the same place only one can get it
    await settle(store, name, staleMs).catch((error: unknown) => {
      console.warn(`${name} in the plugins folder could not be cleared away`, error);
    });
  }
}

async function settle(store: FolderStore, name: string, staleMs: number): Promise<void> {
  const place = displacedFrom(name);
  if (place !== undefined && !(await store.exists(place))) return store.move(name, place);
  // Another process may still be installing.
  const isAbandoned = async (): Promise<boolean> => (await store.stat(name)).mtimeMs <= Date.now() - staleMs;
  const isLeft =
    place !== undefined ||
    name.startsWith(REMOVAL_PREFIX) ||
    (name.startsWith(STAGING_PREFIX) && (await isAbandoned()));
  if (isLeft) await store.deleteTree(name);
}

const namesIn = (store: FolderStore): Promise<string[]> => readdir(store.root).catch(() => []);
