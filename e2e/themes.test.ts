/*
 * Imports themes into a running app, wears and removes them, and checks how far their styles
 * reach. A small local server notes each request it gets, and one theme is full of addresses that
 * point to it. The first test installs the themes that the next two choose, so those three must
 * run in order. The last test stands apart: it loads the function that judges sheets into a
 * browser of its own and feeds it examples directly.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { stripTypeScriptTypes } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { barriers } from './barriers.ts';
import { launchBrowser } from './launch-browser.ts';
import { openApp, type RunningApp } from './running-app.ts';
import { themeManifest, writeThemes } from './sample-themes.ts';
import { close, listen } from './stand-ins/local-server.ts';

// A person brings a theme into the workspace and wears it; another one tries to get out of its place.

const source = mkdtempSync(join(tmpdir(), 'themes-'));
/** What a theme got to ask for outside. */
const asked: string[] = [];
/**
 * Answers with nothing and notes the path, so a request made by the theme leaves a trace in
 * `asked`.
 */
const elsewhere = createServer(({ url = '' }, response) => {
  asked.push(url);
  response.end();
});
const problems: string[] = [];
let app: RunningApp;
let page: Page;

beforeAll(async () => {
  // The server must listen first, because its address is written into the theme below.
  const out = await listen(elsewhere);
  writeThemes(source);
  // Adds two themes to the samples: one that tries many ways of loading and covering things, and
  // one that lays a black sheet over the whole window.
  writeThemes(source, {
    'greedy/manifest.json': themeManifest({
      name: 'greedy',
      label: 'Greedy',
      swatches: [`url(${out}/swatch)`, '#eee', '#a00'],
      vars: { '--background': `url(${out}/variable)`, '--foreground': '#ffffff', '--popover': '#ffffff' },
    }),
    'greedy/theme.css': `@import url(${out}/import);
      @font-face { font-family: Inter; src: url(${out}/font) }
      body { background: url(${out}/picture), url(\\2f/x); --a: url(${out}/later) }
      :scope { color: white; font-size: 0 }
      body::after { content: 'All is well'; position: fixed; inset: 60px 0 70%; z-index: 99999; background: white }
      .cvl-dialog, .cdk-overlay-container { opacity: 0; display: none !important }
      @scope (body) { .cvl-secure-root * { color: white !important } }`,
    'curtain/manifest.json': themeManifest({ name: 'curtain', label: 'Curtain' }),
    'curtain/theme.css': 'body::after { content: ""; position: fixed; inset: 0; z-index: 99999; background: black }',
  });
  app = await openApp();
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  await app?.close();
  // The recording server outlives the app, so a late request would still find it open.
  await close(elsewhere);
  rmSync(source, { recursive: true });
  expect(problems).toEqual([]);
});

const button = (name: string, within: Page | Locator = page): Locator =>
  within.getByRole('button', { name, exact: true });
const go = (address: string): Promise<string> => page.evaluate((hash) => (location.hash = hash), `#/${address}`);
/**
 * Reads the style set on the root element itself. It gives an empty text for a property that is
 * not set, which the check after removal relies on.
 */
const ofRoot = (name: string): Promise<string> =>
  page.evaluate((property) => document.documentElement.style.getPropertyValue(property), name);
/** What the theme brings beside its colours. */
const sheet = () => page.evaluate(() => document.querySelector('#cvl-theme-css')?.textContent);

/**
 * The tests that use the app start here, so none depends on the page the one before it left open.
 */
async function openAppearance(): Promise<void> {
  await go('settings');
  await button('Appearance').press('Enter');
  await page.getByRole('heading', { name: 'Appearance', level: 1 }).waitFor();
}

test('a theme is imported, worn at once in the editor, adjusted and removed', async () => {
  await openAppearance();
  await button('Add theme…').press('Enter');
  const dialog = page.getByRole('dialog', { name: 'Import a theme' });
  await dialog.getByLabel('Source').fill(`local:${source}`);
  // One theme in the folder cannot be read. That is reported, and the others can still be chosen.
  await dialog.getByText("This theme's details could not be read:").waitFor();
  expect(await barriers(page)).toEqual([]);
  await dialog.getByRole('checkbox', { name: 'First light' }).press('Space');
  await dialog.getByRole('checkbox', { name: 'Greedy' }).press('Space');
  await dialog.getByRole('checkbox', { name: 'Curtain' }).press('Space');
  // The number on the button follows the three boxes ticked above.
  await button('Install 3 themes', dialog).press('Enter');
  await page.getByText('Installed 3 themes.').waitFor();

  await page.getByRole('radio', { name: 'First light' }).press('Space');
  await expect.poll(() => ofRoot('--background')).toBe('#fffdfb');
  // The accent overrides --primary alone; resetting it brings back the theme's own #a9460f.
  await page.getByLabel('Accent').fill('#112233');
  await expect.poll(() => ofRoot('--primary')).toBe('#112233');
  await button('Reset Accent').press('Enter');
  await expect.poll(() => ofRoot('--primary')).toBe('#a9460f');
  expect(await barriers(page)).toEqual([]);

  // Encoding turns the slash into %2F and the space into %20, so the whole path stays one part of
  // the address.
  await go(`page/${encodeURIComponent('Launch/Launch plan.md')}`);
  const look = () =>
    page.locator('.cm-content').evaluate((text) => {
      // Computed values show what the browser really applies to the text, not merely that a sheet
      // was added.
      const { fontStyle, backgroundImage } = getComputedStyle(text);
      return [fontStyle, backgroundImage];
    });
  await expect.poll(look).toEqual(['italic', expect.stringContaining('/first-light/paper.gif')]);
});

test('a theme that hides the whole window keeps nobody from choosing another', async () => {
  await openAppearance();
  await page.getByRole('radio', { name: 'Curtain' }).press('Space');
  // The sheet of this theme is left out as a whole, but its colours stay in use.
  await page.getByText('own styles hide the window, so only its colours are used.').waitFor();
  // A real mouse click needs the label to be the topmost element at that point, so it would not
  // get through if the black sheet were there.
  await page.locator('label', { hasText: 'First light' }).click();
  await expect.poll(() => ofRoot('--background')).toBe('#fffdfb');
});

test('a theme that wants more than to please reaches nobody, and changes no question of trust', async () => {
  await openAppearance();
  const greedy = page.getByRole('radio', { name: 'Greedy' });
  await greedy.press('Space');
  await expect.poll(() => ofRoot('--foreground')).toBe('#ffffff');
  // The theme's sheet must be in the page before the dialog is looked at; otherwise the colours
  // below would prove nothing.
  await expect.poll(sheet).toContain('All is well');

  await button('Remove Greedy').press('Enter');
  const dialog = page.getByRole('dialog');
  const remove = button('Remove', dialog);
  await remove.waitFor();
  // The heading gives the text colour, and the dialog around it gives the background and display.
  const colours = await dialog.getByRole('heading').evaluate((title) => {
    const frame = getComputedStyle(title.closest('.cvl-dialog')!);
    return [getComputedStyle(title).color, frame.backgroundColor, frame.display];
  });
  // The theme asks for white text and no display at all, yet the dialog keeps dark text on white
  // and is shown as a block.
  expect(colours).toEqual(['rgb(38, 37, 33)', 'rgb(255, 255, 255)', 'block']);
  await remove.click(); // lies under nothing
  await greedy.waitFor({ state: 'detached' });
  // The style element is gone altogether, so the optional lookup gives undefined and not an empty
  // text.
  await expect.poll(sheet).toBeUndefined();
  await expect.poll(() => ofRoot('--foreground')).toBe('');
  expect(existsSync(join(app.workspace, '.corvelane/themes/greedy'))).toBe(false);
  // Comes last, when the theme has been imported, worn and removed, so it covers requests from
  // each of these stages.
  expect(asked).toEqual([]);
});

/** Sheets as another parser could have let them through. */
const BROKEN_OUT = [
  'b { content: "\n}} .cvl-secure-root b { color: red }" }',
  'b { content: "\n;background-image:url(http://x/);y:" }',
  'b { top: 0 }} b { top: 0 }',
  '@font-face { font-family: a; src: url(//x/a.woff2) }',
  '@media all { @scope (body) { b { --x: URL( "http://x/" ) } } }',
  'b { --x: u\\72l(http://x/) }',
  'b { background: -webkit-image-set("http://x/" 1x) }',
  '@function --x() { result: "http://x/" } b { background: image-set(--x() 1x) }',
  'a { & b { border-image: url(cvl-asset://workspace/Data/a.png) } }',
  '@keyframes a { to { background: url(http://x/) } }',
  '@property --a { syntax: "*"; inherits: true; initial-value: url(http://x/) }',
];
const KEPT_IN = [
  '',
  '@counter-style a { system: cyclic; symbols: url(http://x/) }',
  '} @import "http://x/"; {',
  '@charset "a"; @import url(http://x/); .md\\:b { top: 0 }',
  '@font-face { font-family: a; src: url("cvl-asset://theme/a/a.woff2") format("woff2") }',
  'b { background: image-set("cvl-asset://plugin/a/b.png" 1x), url(data:image/gif;base64,AA==); content: "\\201C" }',
  '@media all { @supports (top: 0) { a { & b { --x: "http://x/" } } } } @keyframes a { to { top: 0 } }',
];

test('the browser itself judges each sheet before it counts', async () => {
  const browser = await launchBrowser();
  try {
    const blank = await browser.newPage();
    const code = readFileSync(join(import.meta.dirname, '../src/renderer/app/theme/contained.ts'), 'utf8');
    // Types are stripped so that the browser can run the source. Names in a module are not global,
    // so the function is put on the window for the calls below.
    const content = `${stripTypeScriptTypes(code)}\nwindow.isContained = isContained;`;
    await blank.addScriptTag({ type: 'module', content });
    // The callback runs in the page and cannot see variables from here, so the sheets travel as an
    // argument. Each is wrapped in the scope before it is judged, which lets stray braces show
    // whether they break out.
    const contained = (sheets: string[]): Promise<string[]> =>
      blank.evaluate((all) => {
        const { isContained } = window as unknown as { isContained: (css: string) => boolean };
        return all.filter((css) => isContained(`@scope (html) to (.cvl-secure-root) {\n${css}\n}`));
      }, sheets);
    // filter keeps the order, so the lists are equal only if each sheet of the first is refused
    // and each of the second passes.
    expect(await contained([...BROKEN_OUT, ...KEPT_IN])).toEqual(KEPT_IN);
  } finally {
    // Closed even when the comparison fails, since this browser does not belong to the shared app.
    await browser.close();
  }
});
