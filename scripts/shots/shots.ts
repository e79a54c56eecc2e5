// Pictures of the application's screens in shots/, to lay beside the design. The screens are those of the real
// application on a sample workspace.
//   npm run shots                         every screen, light and dark, wide and narrow
//   npm run shots -- page palette dark    the named screens and themes
//   npm run shots -- page 760x480         in another size only
//   npm run shots -- page forced          with the colours of a system that sets its own
// Below each picture it names what keeps people from using the screen who listen or need contrast.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findBrowser } from '@corvelane/desktop/browser/find-browser';
import { chromium, type Locator, type Page } from 'playwright-core';
import { barriers } from '../../e2e/barriers.ts';
import { openChatApp } from '../../e2e/chat-app.ts';
import { newDevice, throughFirstStart } from '../../e2e/first-start.ts';
import { serveGallery } from '../../e2e/gallery-server.ts';
import { FAIR_REPLIES, LAMPS } from '../../e2e/sample-chat.ts';
import { TASK_REPLIES } from '../../e2e/sample-task.ts';
import { MATTERS, proposeShopPage } from '../../e2e/sample-matters.ts';
import { installPlugin, READING_LIST, writeReading } from '../../e2e/sample-plugins.ts';
import { giveSampleProject, PROJECT_REPLIES } from '../../e2e/sample-projects.ts';
import { giveSampleSkills } from '../../e2e/sample-skills.ts';
import { giveSampleTeam } from '../../e2e/sample-team.ts';
import { giveSampleTasks } from '../../e2e/sample-tasks.ts';
import { writeSamplePrograms } from '../../e2e/sample-programs.ts';
import { addSampleConnectors } from '../../e2e/sample-connectors.ts';
import { chargedInTheCloud, sampleUsage } from '../../e2e/sample-usage.ts';
import { writeSampleTemplates } from '../../e2e/sample-templates.ts';
import { writeThemes } from '../../e2e/sample-themes.ts';
import { startCloud } from '../../e2e/stand-ins/cloud/cloud.ts';
import { startConnectorServer } from '../../e2e/stand-ins/connector-server.ts';
import { startPackageRegistry } from '../../e2e/stand-ins/package-registry.ts';
import { elsewhere, screens, section } from './screens.ts';

elsewhere.themes = mkdtempSync(join(tmpdir(), 'corvelane-themes-'));
writeThemes(elsewhere.themes);

const plainThemes: Readonly<Record<string, string>> = { light: 'daylight', dark: 'night' };

const words = process.argv.slice(2);
const WIDE = '1280x840';
const isSize = (word: string): boolean => /^\d+x\d+$/.test(word);
const sizes = words.some(isSize) ? words.filter(isSize) : [WIDE, '760x840'];
const programScreens = ['programs', 'usage'];
const cloudScreens = ['signed-in', 'workspaces', 'sync-upload', 'sync', 'sync-attention', 'sync-compare', 'charges'];
const all = [...Object.keys(screens), ...programScreens, ...cloudScreens, 'onboarding', 'gallery'];
const named = words.filter((word) => all.includes(word));
const wanted = named.length ? named : all;
const themes = words.filter((word) => !isSize(word) && !all.includes(word));
const missed: string[] = [];

mkdirSync('shots', { recursive: true });
for (const theme of themes.length ? themes : Object.keys(plainThemes)) {
  await attempt('the screens', theme, shootScreens);
  if (programScreens.some((name) => wanted.includes(name))) await attempt('the programs', theme, shootPrograms);
  if (cloudScreens.some((name) => wanted.includes(name))) await attempt('the cloud', theme, shootCloud);
  if (wanted.includes('onboarding')) await attempt('the first start', theme, shootFirstStart);
  if (wanted.includes('gallery')) await attempt('the gallery', theme, shootGallery);
}
rmSync(elsewhere.themes, { recursive: true });
if (missed.length) console.error(`\nNot reached: ${missed.join(', ')}`);
process.exit(missed.length ? 1 : 0); // what failed to start may have left a server running

/** What cannot be reached costs its own pictures, not those of the others. */
async function attempt(what: string, theme: string, shoot: (theme: string) => Promise<void>): Promise<void> {
  try {
    await shoot(theme);
  } catch (error) {
    missed.push(`${what} (${theme})`);
    console.error(`${what}: ${(error as Error).message}`);
  }
}

function mediaOf(theme: string) {
  return { reducedMotion: 'reduce', forcedColors: theme === 'forced' ? 'active' : null } as const;
}
function themed(theme: string): Record<string, string> {
  return {
    theme: theme === 'dark' ? 'dark' : 'light',
    activeTheme: plainThemes[theme] ?? (theme === 'forced' ? 'daylight' : theme),
  };
}

async function shootScreens(theme: string): Promise<void> {
  const names = wanted.filter((name) => name in screens);
  if (!names.length) return;
  const replies = [...TASK_REPLIES, ...PROJECT_REPLIES, ...FAIR_REPLIES];
  const templates = mkdtempSync(join(tmpdir(), 'corvelane-templates-'));
  writeSampleTemplates(templates);
  const cloud = names.some((name) => name.startsWith('template')) ? await startCloud({ templates }) : null;
  const env = cloud ? { CORVELANE_CLOUD_API: cloud.address } : {};
  const app = await openChatApp({ threads: [LAMPS, ...MATTERS], replies, ui: themed(theme), env });
  const server = await startConnectorServer();
  const { page } = app;
  try {
    await page.emulateMedia(mediaOf(theme));
    await page.setViewportSize(viewport(sizes[0]!));
    await proposeShopPage(page);
    // What the other screens show would push what waits here out of these two.
    await shootEach(
      page,
      ['home', 'inbox'].filter((name) => names.includes(name)),
      theme,
    );
    if (names.some((name) => name.startsWith('tasks'))) await giveSampleTasks(app);
    if (names.some((name) => /^(agent|team|skill)/.test(name))) {
      giveSampleTeam(app);
      elsewhere.skills = giveSampleSkills(app);
    }
    if (names.some((name) => name.startsWith('project'))) await giveSampleProject(app);
    if (names.some((name) => name.startsWith('plugin'))) {
      writeReading(app.workspace);
      await installPlugin(page, READING_LIST, 'Reading list');
    }
    if (names.some((name) => /^(agent|integrations|connector)/.test(name)))
      await addSampleConnectors(app, server.origin);
    await shootEach(
      page,
      names.filter((name) => name !== 'home' && name !== 'inbox'),
      theme,
    );
  } finally {
    await app.close();
    await server.close();
    await cloud?.close();
    rmSync(templates, { recursive: true, force: true });
  }
}

/** What is left of the plans, and each program in another state: signing in, signed in, on its way. */
async function shootPrograms(theme: string): Promise<void> {
  const registry = await startPackageRegistry();
  await registry.publish('grok-build', { version: '1.0.13' });
  registry.trouble = 'stalled';
  const env = { CORVELANE_PACKAGE_REGISTRY: registry.origin };
  const app = await openChatApp({ threads: sampleUsage(), ui: themed(theme), env });
  const { page } = app;
  try {
    await page.emulateMedia(mediaOf(theme));
    await page.setViewportSize(viewport(sizes[0]!));
    await writeSamplePrograms(app);
    await section('Usage')(page);
    if (wanted.includes('usage')) await keep(page, 'usage', theme);
    if (!wanted.includes('programs')) return;
    await section('AI providers')(page);
    const card = (name: string) => page.getByRole('article', { name, exact: true });
    await card('Claude Agent').getByRole('button', { name: 'Sign out' }).click();
    await card('Grok Build').getByRole('button', { name: 'Install' }).click();
    await card('Grok Build').getByText('Installing… 5').waitFor();
    await card('Claude Agent').getByRole('button', { name: 'Sign in' }).click();
    await card('Claude Agent').getByRole('link').waitFor();
    await page.locator('cvl-plan-agents').evaluate((programs) => programs.scrollIntoView());
    await keep(page, 'programs', theme);
  } finally {
    await app.close();
    await registry.close();
  }
}

/** A person signs in, and their folder joins a workspace that has some of its pages already. */
async function shootCloud(theme: string): Promise<void> {
  const cloud = await startCloud();
  const content = {
    'Data/Roadmap.md': '# Roadmap\nWinter: sleep.\n',
    'Data/Weekly notes.md': '# Weekly notes\nThe samples are late.\n',
  };
  await cloud.workspace({ name: 'Studio', content });
  await cloud.workspace({ name: 'Archive' });
  cloud.trouble('GET /api/workspaces/*/usage', { answer: chargedInTheCloud(), times: 100 });
  const env = { ...cloud.browser.env, CORVELANE_CLOUD_API: cloud.address, CORVELANE_CLOUD_SITE: cloud.site };
  const app = await openChatApp({ threads: sampleUsage(), ui: themed(theme), env });
  const { page } = app;
  const button = (name: string): Locator => page.getByRole('button', { name, exact: true });
  const dialog = page.getByRole('dialog');
  const take = async (name: string): Promise<void> => {
    if (wanted.includes(name)) await keep(page, name, theme);
  };
  try {
    await page.emulateMedia(mediaOf(theme));
    await page.setViewportSize(viewport(sizes[0]!));
    await section('Account')(page);
    await button('Sign in').first().click();
    await page.getByText('mara@example.org').first().waitFor();
    await take('signed-in');
    await section('Workspaces')(page);
    await button('Rename in cloud: Archive').waitFor();
    await take('workspaces');
    await section('Sync')(page);
    await button('Sync this workspace').click();
    await dialog.getByText(/will upload/).waitFor();
    await take('sync-upload');
    await dialog.getByRole('button', { name: 'Cancel' }).click();
    await button('Connect to an existing cloud workspace…').click();
    await button('Connect Studio').click();
    await dialog.getByRole('button', { name: 'Connect', exact: true }).click();
    await page.getByText('2 items need attention.', { exact: true }).first().waitFor();
    await dialog.first().waitFor({ state: 'detached' });
    await button('Needs attention').waitFor();
    await take('sync');
    await button('Review').first().click();
    await take('sync-attention');
    await page.getByRole('listitem', { name: 'Roadmap.md' }).getByRole('button', { name: 'Compare' }).click();
    await page.getByText('Winter: sleep.').waitFor();
    await take('sync-compare');
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
    await section('Usage')(page);
    await page.getByRole('tab', { name: 'Corvelane AI' }).click();
    await page.getByText(/over \d+ runs/).waitFor();
    await take('charges');
  } finally {
    await app.close();
    await cloud.close();
  }
}

async function shootFirstStart(theme: string): Promise<void> {
  const templates = mkdtempSync(join(tmpdir(), 'corvelane-templates-'));
  writeSampleTemplates(templates);
  const cloud = await startCloud({ templates });
  const device = await newDevice([], { CORVELANE_CLOUD_API: cloud.address });
  const notes = join(device.home, 'Documents/Corvelane');
  mkdirSync(notes, { recursive: true });
  for (const name of ['Lamps', 'Linen', 'Oak']) writeFileSync(join(notes, `${name}.md`), `# ${name}\n`);
  try {
    const { page } = await device.start();
    await page.emulateMedia(mediaOf(theme));
    await page.setViewportSize(viewport(sizes[0]!));
    // No workspace has a theme yet: the window takes the one that it had last.
    await page.evaluate((last) => localStorage.setItem('appearance', last), JSON.stringify(themed(theme)));
    await page.reload();
    for await (const name of throughFirstStart(page, true)) await keep(page, `onboarding-${name}`, theme);
  } finally {
    await device.close();
    await cloud.close();
    rmSync(templates, { recursive: true, force: true });
  }
}

async function shootGallery(theme: string): Promise<void> {
  const gallery = await serveGallery();
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 840 }, deviceScaleFactor: 2 });
    await page.goto(`${gallery.address}#${plainThemes[theme] ?? theme}`);
    await page.waitForLoadState('networkidle');
    // As high as all it holds.
    for (let known = -1, full = 0; full !== known;) {
      known = full;
      full = await page.locator('cvl-gallery').evaluate((element) => element.scrollHeight);
      await page.setViewportSize({ width: 1280, height: full });
    }
    await showStates(page);
    await page.screenshot({ path: `shots/gallery-${theme}.png`, animations: 'disabled' });
  } finally {
    await browser.close();
    gallery.close();
  }
}

async function shootEach(page: Page, names: readonly string[], theme: string): Promise<void> {
  for (const name of names) {
    await attempt(name, theme, async () => {
      await screens[name]!(page);
      await keep(page, name, theme);
    });
  }
}

async function keep(page: Page, name: string, theme: string): Promise<void> {
  for (const size of sizes) {
    await page.setViewportSize(viewport(size));
    const path = `shots/${size === WIDE ? name : `${name}-${size}`}-${theme}.png`;
    await page.screenshot({ path, animations: 'disabled' });
    console.log(path);
    for (const barrier of await barriers(page)) console.log(`  ${barrier}`);
    for (const part of await page.evaluate(wider)) console.log(`  ${part} scrolls sideways.`);
  }
  await page.setViewportSize(viewport(sizes[0]!));
}

/** Which of the parts that never should are wider inside than outside. */
function wider(): string[] {
  return [...document.querySelectorAll('html, main, .cvl-dialog, .cvl-page-shell')]
    .filter((part) => part.scrollWidth > part.clientWidth && getComputedStyle(part).overflowX !== 'hidden')
    .map((part) => `${part.localName}.${part.className}`);
}

function viewport(size: string): { width: number; height: number } {
  const [width = 0, height = 0] = size.split('x').map(Number);
  return { width, height };
}

/** Draws elements in the state that their `data-shown` names, as if the pointer or the focus were there. */
async function showStates(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send('DOM.enable');
  await session.send('CSS.enable');
  const { root } = await session.send('DOM.getDocument');
  const { nodeIds } = await session.send('DOM.querySelectorAll', { nodeId: root.nodeId, selector: '[data-shown]' });
  const states = await page
    .locator('[data-shown]')
    .evaluateAll((elements) => elements.map((element) => element.getAttribute('data-shown')!));
  for (const [index, nodeId] of nodeIds.entries()) {
    await session.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: states[index]!.split(' ') });
  }
}
