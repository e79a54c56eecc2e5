import { watchWorkspace } from '@corvelane/core/watcher/watch-workspace';
import type { Service } from '../workspace/workspace.ts';

/** By then the first page is open. */
const FIRST_LOOK_MS = 1000;

/** Takes in what other programs do to the folder, and finishes the moves that an earlier end interrupted. */
export const watcher: Service = {
  async start({ engine }, ending) {
    const watch = await watchWorkspace(engine, { firstLookMs: FIRST_LOOK_MS });
    ending.add('the watcher', () => watch.stop());
    // Before anybody can edit the pages whose links are still to be rewritten.
    await engine.resumeInterruptedMoves().catch((error: unknown) => {
      console.error('the moves the app quit during could not be finished', error);
    });
  },
};
