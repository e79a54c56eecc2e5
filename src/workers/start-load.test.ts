import { expect, test } from 'vitest';
import { modulesLoadedBy } from './test/loaded-modules.ts';

test('the engine starts without the whiteboard functions and without the records of events', async () => {
  const loaded = await modulesLoadedBy(new URL('engine-process.ts', import.meta.url));
  expect(loaded).toContainEqual(expect.stringContaining('/packages/protocol/'));
  expect(
    loaded.filter((url) => /\/packages\/scene\/|excalidraw|\/canvas-elements\.ts|\/ipc\/events/.test(url)),
  ).toEqual([]);
});
