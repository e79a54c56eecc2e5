import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { sampleContent } from './test/cloud-changes.ts';
import { type Device, openDevice } from './test/device.ts';
import { expectToFollow } from './test/follows.ts';

let cloud: StandInCloud;
let workspace: CloudWorkspace;
let device: Device;
beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(async () => {
  workspace = await cloud.workspace({ content: sampleContent });
  device = await openDevice(cloud, workspace);
  await device.round();
});
afterEach(() => device.end());

it('what is made, renamed, moved and deleted here goes up', async () => {
  const { engine, actor } = device;
  await engine.pageWrite('Notes/Week/Monday.md', 'Monday\n', actor);
  await engine.pageRename('a.md', 'z.md', actor);
  await engine.folderRename('F', 'H/F', actor);
  await engine.fileDelete('c.txt', actor);
  await engine.folderDelete('H/F/G', actor);
  await device.round();
  await expectToFollow(device, workspace);
  expect(await device.contents()).toMatchObject({ 'Notes/Week/Monday.md': 'Monday\n' });
});
