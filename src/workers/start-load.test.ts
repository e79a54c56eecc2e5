/*
 * Loads the engine's entry modules and their services in fresh processes, and checks by address
 * that heavy modules stay out.
 */
import { expect, test } from 'vitest';
import { modulesLoadedBy } from './test/loaded-modules.ts';

test('the engine starts without the whiteboard functions, the records of events and what speaks to models and programs', async () => {
  const entries = ['engine-process.ts', 'services.ts'].map((name) => new URL(name, import.meta.url));
  const loaded = (await Promise.all(entries.map(modulesLoadedBy))).flat();
  // Shows that addresses were gathered at all; with an empty list the check below would pass for
  // nothing.
  expect(loaded).toContainEqual(expect.stringContaining('/packages/protocol/'));
  expect(
    loaded.filter((url) =>
      /\/packages\/scene\/|excalidraw|\/canvas-elements\.ts|\/ipc\/events|\/(ai|@agentclientprotocol)\//.test(url),
    ),
  ).toEqual([]);
});
