/*
 * Returns the id stored in a file, or makes a random one and stores it for the next start.
 */
import { randomUUID } from 'node:crypto';
import { quarantineFileSync, readFileIfPresentSync } from '@corvelane/storage/guarded-read';
import { writeOrLog } from './write-or-log.ts';

/** What tells this installation from the person's others. */
export function readOrMintDeviceId(filePath: string): string {
  const bytes = readFileIfPresentSync(filePath);
  const stored = bytes?.toString('utf8').trim();
  if (stored) return stored;
  // Reached with a file only if it is blank after trimming.
  if (bytes) quarantineFileSync(filePath);
  const minted = randomUUID();
  writeOrLog(filePath, minted);
  return minted;
}
