import { setTimeout as pause } from 'node:timers/promises';

const atWork = (): boolean => process.getActiveResourcesInfo().some((resource) => /Req|Connect|Write/.test(resource));

/** Waits until no file is read or written and no turn goes on. A turn that hangs is left to itself after a while. */
export async function quiet(turns: () => number): Promise<void> {
  let still = 0;
  for (let looks = 0; still < 3 && looks < 2000; looks++) {
    still = atWork() || turns() > 0 ? 0 : still + 1;
    await (turns() > 0 ? pause(1) : new Promise(setImmediate));
  }
}
