import { setTimeout } from 'node:timers/promises';
import { expect } from 'vitest';
import type { CloudWorkspace, StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { type CloudChange, sampleContent } from './cloud-changes.ts';
import { type Device, openDevice } from './device.ts';
import { afterDeath, killedBefore } from './lives.ts';
import { cloudContents, otherDevice } from './other-device.ts';

/** The folder is what the cloud has, nothing is left to do, and nothing was set aside: nobody wrote anything here. */
export async function expectToFollow(device: Device, workspace: CloudWorkspace): Promise<void> {
  const { registry, activity } = device;
  expect(await device.contents()).toEqual(cloudContents(workspace));
  const live = registry.resources().filter(({ deletedAt }) => deletedAt === null);
  expect(live.filter(({ textWaiting, local, wanted }) => textWaiting || wanted || !local)).toEqual([]);
  expect(registry.pending()).toEqual([]);
  expect(activity.filter(({ event }) => ['recovered', 'refused', 'failed'].includes(event))).toEqual([]);
}

/**
 * Kills an application while it takes in a change of the cloud, before its first lasting step, then, all over again, before
 * a later one, and so on until it lives. Each time the next start has to come to the same end.
 */
export async function followThroughKills(
  cloud: StandInCloud,
  change: CloudChange | null,
  { stride = 1, open }: { stride?: number; /** A page that somebody has open. */ open?: string } = {},
): Promise<number> {
  for (let step = 1; ; step += stride) {
    const workspace = await cloud.workspace({ content: sampleContent });
    const device = await openDevice(cloud, workspace);
    if (change) {
      await device.round();
      await change(otherDevice(cloud, workspace));
    }
    const lived = await killedBefore(step, async () => {
      await device.restart();
      if (open !== undefined) await device.engine.docOpen(open);
      await device.round();
      // What the round brought into the open page is written a moment later.
      if (open !== undefined) await setTimeout(200);
    });
    await afterDeath(() => device.abandon());
    const next = await openDevice(cloud, workspace, { root: device.root });
    try {
      await next.round();
      await next.round();
      await expectToFollow(next, workspace);
    } catch (error) {
      throw new Error(`killed before step ${step}`, { cause: error });
    }
    await next.end();
    if (lived) return step;
  }
}
