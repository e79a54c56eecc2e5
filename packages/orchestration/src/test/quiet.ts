import { setTimeout as pause } from 'node:timers/promises';

const atWork = (): boolean => process.getActiveResourcesInfo().some((resource) => /Req|Connect|Write/.test(resource));

/** Waits until no file is read or written and no turn goes on. */
export async function quiet(turns: () => number): Promise<void> {
  for (let still = 0; still < 4;) {
    const going = turns() > 0;
    still = going || atWork() ? 0 : still + 1;
    await (going ? pause(1) : new Promise(setImmediate));
  }
}
