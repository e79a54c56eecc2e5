import { expect, onTestFinished, test } from 'vitest';
import { openWindow } from '../test/window.ts';

test('what cannot be restored keeps nothing else of its folder in the trash', async () => {
  const window = await openWindow();
  onTestFinished(window.close);
  const { engine } = window;
  await engine.connect();
  const pages = Array.from({ length: 40 }, (_, at) => `Trip/${at}.md`);
  await Promise.all(pages.map((path) => engine.createPage(path)));
  await engine.deleteFolder('Trip');
  const ids = engine.trash().map(({ id }) => id);
  expect(ids).toHaveLength(pages.length);
  await expect(engine.restoreAllFromTrash(['restored elsewhere', ...ids])).rejects.toThrow();
  expect(engine.trash()).toEqual([]);
  expect(engine.pageList()).toEqual(expect.arrayContaining(pages));
});
