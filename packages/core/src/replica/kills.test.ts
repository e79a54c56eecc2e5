import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { cloudChanges } from './test/cloud-changes.ts';
import { followThroughKills } from './test/follows.ts';
import { letApplicationsDie } from './test/lives.ts';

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

// Every single step, for every change, is killed by "npm run endure".
it.each([
  ['an empty folder becomes the workspace', null],
  ['pages, files and folders have new names', cloudChanges['new names']],
  ['things are deleted', cloudChanges['deletes']],
])('killed while %s, the folder comes to the same end', async (_what, change) => {
  expect(await followThroughKills(cloud, change, 13)).toBeGreaterThan(13);
});
