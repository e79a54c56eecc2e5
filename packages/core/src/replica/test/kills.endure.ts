import { afterAll, beforeAll, test, vi } from 'vitest';
import { cloudChanges } from './cloud-changes.ts';
import { followThroughKills } from './follows.ts';
import { letApplicationsDie } from './lives.ts';
import { startCloud, type StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';

let cloud: StandInCloud;
let stopKilling: () => void;
beforeAll(async () => {
  cloud = await startCloud();
  vi.spyOn(console, 'error').mockReturnValue();
  stopKilling = letApplicationsDie();
});
afterAll(async () => {
  stopKilling();
  await cloud.close();
});

test.concurrent.each([['the whole workspace', null], ...Object.entries(cloudChanges)] as const)(
  'a folder killed before any lasting step while it takes in %s comes to the same end',
  async (_what, change) => {
    await followThroughKills(cloud, change);
  },
  600_000,
);

test('so does one in which the changed page is open', { timeout: 600_000 }, async () => {
  await followThroughKills(cloud, cloudChanges['texts and bytes'], { open: 'a.md' });
});
