/*
 * Checks that a device's folder follows what is changed elsewhere in a simulated cloud. One cloud
 * serves all the tests, while each test gets its own workspace, another device that makes the
 * changes and a device that has already done a first round. The entries of cloudChanges are
 * crossed with the ways a change can reach the device: through the feed in one round, in small
 * pages, without the feed, or after a restart.
 */
import { CLOUD_ACTOR } from '@corvelane/protocol';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { cloudChanges, sampleContent } from '../test/cloud-changes.ts';
import { type Device, openDevice } from '../test/device.ts';
import { expectToFollow } from '../test/follows.ts';
import { otherDevice, type OtherDevice } from '../test/other-device.ts';

let cloud: StandInCloud;
let workspace: CloudWorkspace;
let other: OtherDevice;
let device: Device;
beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());

beforeEach(async () => {
  workspace = await cloud.workspace({ content: sampleContent });
  other = otherDevice(cloud, workspace);
  device = await openDevice(cloud, workspace);
  await device.round();
});
afterEach(async () => {
  // The cloud is shared by all the tests, so habits set by one would carry over into the next.
  Object.assign(cloud.habits, { feedPage: 50, entriesAsRead: false, restoresAsOne: false });
  await device.end();
});

it('an empty folder becomes the workspace', () => expectToFollow(device, workspace));

it('what somebody moved or deleted elsewhere is nobody’s work here', async () => {
  await other.rename('Data/a.md', 'z.md');
  await device.round();
  await other.delete('Data/z.md');
  await device.round();
  // The latest checkpoint comes first, so the delete stands before the move that preceded it.
  const [deleted, moved] = device.engine.checkpoints.recent(2, 100);
  expect([deleted, moved]).toMatchObject([
    { intent: 'delete', actor: CLOUD_ACTOR },
    { intent: 'move', actor: CLOUD_ACTOR },
  ]);
});

const ways: [how: string, round: (change: () => Promise<void>) => Promise<void>][] = [
  [
    'in one round',
    async (change) => {
      await change();
      await device.round();
    },
  ],
  [
    'bit by bit, with entries as they are now',
    async (change) => {
      Object.assign(cloud.habits, { feedPage: 1, entriesAsRead: true, restoresAsOne: true });
      await change();
      await device.round();
    },
  ],
  [
    'after the feed was forgotten',
    async (change) => {
      await change();
      // The device still holds a cursor that the cloud no longer accepts, so the pull has to take
      // the whole workspace.
      workspace.forgetFeed();
      await device.round();
    },
  ],
  [
    'made while the application was closed',
    async (change) => {
      await device.restart(change);
      await device.round();
    },
  ],
];

describe.each(Object.entries(cloudChanges))('changes of the cloud: %s', (_what, change) => {
  it.each(ways)('%s', async (_how, round) => {
    await round(() => change(other));
    await expectToFollow(device, workspace);
    // A further round with nothing new must leave the folder as it is.
    await device.round();
    await expectToFollow(device, workspace);
  });
});
