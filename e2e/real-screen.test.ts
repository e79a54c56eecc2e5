import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { hasRealScreen, openRealScreen, type RealScreen } from './real-screen.ts';
import { openApp, type RunningApp } from './running-app.ts';

// With real keys on a real display: much of what the browser does with them never happens without one.

let screen: RealScreen;
let app: RunningApp;
beforeAll(async () => {
  if (!hasRealScreen) return;
  screen = await openRealScreen('1366x768');
  app = await openApp({ env: screen.env, onScreen: true });
  app.page.setDefaultTimeout(15_000);
});
afterAll(async () => {
  await app?.close();
  await screen?.close();
});

const onDisk = (path: string): string => readFileSync(join(app.workspace, 'Data', path), 'utf8');

test.runIf(hasRealScreen)('a day on a small screen with a Russian keyboard', async () => {
  const { page } = app;
  const box = await page.evaluate(() => [screenX, screenY, screenX + outerWidth, screenY + outerHeight]);
  expect(box).toEqual([43, 40, 1323, 768]);

  await page.evaluate(() => (location.hash = '#/page/Roadmap.md'));
  const editor = page.locator('.cm-content');
  await editor.getByText('Spring: Dusk.').click();
  await screen.layout('ru');
  await screen.press('ctrl+a', 'ctrl+c', 'ctrl+End', 'ctrl+v');
  await expect.poll(() => onDisk('Roadmap.md')).toBe('# Roadmap\nSpring: Dusk. Autumn: Dawn.\n'.repeat(2));

  await screen.press('ctrl+shift+f');
  const search = page.getByRole('dialog', { name: 'Search' });
  await search.waitFor();
  await screen.press('ctrl+n', 'ctrl+w', 'ctrl+t', 'ctrl+shift+Delete');
  await screen.layout('us');
  await screen.hands('type', 'dusk');
  await expect.poll(() => search.getByRole('combobox').inputValue()).toBe('dusk');
  expect(await screen.windows()).toEqual(['Corvelane']);
});
