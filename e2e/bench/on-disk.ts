/*
 * Lends a measurement an engine on a freshly written large workspace that lies on the real disk,
 * and clears it away whether or not the measurement succeeds.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { Engine } from '@corvelane/core/engine/engine';
import type { Actor } from '@corvelane/protocol';
import { writeLargeWorkspace } from './large-workspace.ts';

export const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };

/** Not the system's folder for temporary files, which may lie in memory, where syncing costs nothing. */
export function folderOnDisk(): string {
  const dist = join(import.meta.dirname, '../../dist');
  mkdirSync(dist, { recursive: true });
  // The random ending lets several runs have folders side by side.
  return mkdtempSync(join(dist, 'bench-'));
}

export async function withLargeWorkspace<T>(measure: (engine: Engine) => Promise<T>): Promise<T> {
  const root = folderOnDisk();
  try {
    writeLargeWorkspace(root);
    const engine = await Engine.open(root, { userActor: ada });
    // The engine shuts down before its folder is removed, also when the measurement throws.
    return await measure(engine).finally(() => engine.shutdown());
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}
