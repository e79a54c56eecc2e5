import { watchWorkspace } from '@corvelane/core/watcher/watch-workspace';
import type { Service } from '../workspace/workspace.ts';

/** By then the first page is open. */
const FIRST_LOOK_MS = 1000;

/** Takes in what other programs do to the folder. */
export const watcher: Service = {
  async start({ engine }, ending) {
    const watch = await watchWorkspace(engine, { firstLookMs: FIRST_LOOK_MS, readSince: performance.timeOrigin });
    ending.add('the watcher', () => watch.stop());
  },
};
