import { watchWorkspace } from '@corvelane/core/watcher/watch-workspace';
import type { Service } from '../workspace/workspace.ts';

/** Takes in what other programs do to the folder, and finishes the moves that an earlier end interrupted. */
export const watcher: Service = {
  async start({ engine }, ending) {
    const watch = await watchWorkspace(engine);
    ending.add('the watcher', () => watch.stop());
    // Before anybody can edit the pages whose links are still to be rewritten.
    await engine.resumeInterruptedMoves().catch((error: unknown) => {
      console.error('the moves the app quit during could not be finished', error);
    });
  },
};
