/*
 * Kills an application at ever later steps while it takes in each change, until it outlives the
 * round, and expects the next start to match the cloud.
 */
import { test } from 'vitest';
import { cloudChanges } from './cloud-changes.ts';
import { followThroughKills } from './follows.ts';
import { cloudAndKills } from './cloud-and-kills.ts';

const cloud = cloudAndKills();

// With null there is no earlier round, so the first download is what gets killed.
test.concurrent.each([['the whole workspace', null], ...Object.entries(cloudChanges)] as const)(
  'a folder killed before any lasting step while it takes in %s comes to the same end',
  async (_what, change) => {
    await followThroughKills(cloud(), change);
  },
  600_000,
);

test('so does one in which the changed page is open', { timeout: 600_000 }, async () => {
  await followThroughKills(cloud(), cloudChanges['texts and bytes'], { open: 'a.md' });
});
