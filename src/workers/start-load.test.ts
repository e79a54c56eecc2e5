import { expect, test } from 'vitest';
import { modulesLoadedBy } from './test/loaded-modules.ts';

test('the engine starts without the whiteboard functions, the records of events and what speaks to models and programs', async () => {
  const loaded = await modulesLoadedBy(new URL('engine-process.ts', import.meta.url));
  expect(loaded).toContainEqual(expect.stringContaining('/packages/protocol/'));
  expect(
    loaded.filter((url) =>
      /\/packages\/scene\/|excalidraw|\/canvas-elements\.ts|\/ipc\/events|\/(ai|@agentclientprotocol)\//.test(url),
    ),
  ).toEqual([]);
});
