import { hash } from 'node:crypto';
import { record, z } from '@corvelane/protocol/util/schema';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage';
import { appFolder } from '../workspace/app-folder.ts';

const LentMemory = record({
  formatVersion: z.literal(1),
  files: z.record(z.string(), z.string()),
  /** The workspace is back in the cloud. What its copy had forgotten is forgotten there, and its files are on their way. */
  isBack: z.boolean().optional(),
});

export const memoryHash = (bytes: Uint8Array): string => hash('sha256', bytes);

/**
 * What the person's own folder held when a workspace left the cloud and took a copy along: the hash of each file there. Where
 * it still stands so, the copy is the newer one.
 */
export const lentMemory = (root: string): VersionedStore<z.infer<typeof LentMemory>> =>
  versionedJsonStore({
    filePath: appFolder(root, 'lent-memory.json'),
    schema: LentMemory,
    format: { key: 'formatVersion', version: 1 },
    fresh: () => ({ formatVersion: 1, files: {} }),
  });
