/*
 * Four cases, from an empty folder to an open page, go through `followThroughKills`, and each
 * expects a count above 13 back.
 */
import { expect, it } from 'vitest';
import { cloudChanges } from './test/cloud-changes.ts';
import { followThroughKills } from './test/follows.ts';
import { cloudAndKills } from './test/cloud-and-kills.ts';

const cloud = cloudAndKills();

// Every single step, for every change, is killed by "npm run endure".
it.each([
  ['an empty folder becomes the workspace', null, undefined],
  ['pages, files and folders have new names', cloudChanges['new names'], undefined],
  ['things are deleted', cloudChanges['deletes'], undefined],
  ['an open page gets a new text', cloudChanges['texts and bytes'], 'a.md'],
])('killed while %s, the folder comes to the same end', async (_what, change, open) => {
  // The stride is 13 too, so a result of exactly 13 fails. `open` is left out where no page is
  // named.
  expect(await followThroughKills(cloud(), change, { stride: 13, ...(open && { open }) })).toBeGreaterThan(13);
});
