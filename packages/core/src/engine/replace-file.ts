import type { LastStep } from '@corvelane/storage';
import type { EngineState } from './state.ts';

/**
 * Replaces a file and, for a page, its saved document. The two wait for the disk side by side, and the document takes its
 * place first. `lastStep` comes after all the waiting, so that what another program saved meanwhile is still seen.
 */
export async function replaceFile(
  engine: EngineState,
  path: string,
  { content, state }: { content: string | Uint8Array; state: Uint8Array | undefined },
  lastStep: LastStep,
): Promise<void> {
  const saving = state && engine.shadows.saveState(path, state);
  const writing = engine.files.disk.writeAtomic(path, content, async () => {
    await saving;
    await lastStep();
  });
  // Neither may outlast the path's lock, whichever fails.
  await Promise.allSettled([saving, writing]);
  await writing;
}
