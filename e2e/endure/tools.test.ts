import { expect, test } from 'vitest';
import { toldDeeds } from './tools/deeds.ts';
import { live } from './tools/workshop.ts';

// Many more, at random, are lived through by "npm run endure".
test('an agent and its tasks get through all that may become of a connector and a plugin', async () => {
  const deeds =
    'ask plugin; task shed; look; pass 500; server waits; ask shed; plugin off; task plugin; kill; start; ' +
    'server falls; ask shed; server babbles; ask shed; plugin away; ask plugin; plugin changes; ask plugin; stop';
  expect(await live(toldDeeds(deeds))).toEqual([]);
});
