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
import { askEngine } from '../e2e/ask-engine.ts';
import { barriers } from '../e2e/barriers.ts';
import { openChatApp } from '../e2e/chat-app.ts';
import { newDevice, throughFirstStart } from '../e2e/first-start.ts';
import { serveGallery } from '../e2e/gallery-server.ts';
import { FAIR_REPLIES, LAMPS } from '../e2e/sample-chat.ts';
import { TASK_REPLIES, writeFailedTask, writeSampleTask } from '../e2e/sample-task.ts';
import { MATTERS, proposeShopPage } from '../e2e/sample-matters.ts';
import { installPlugin, READING_LIST, writeReading } from '../e2e/sample-plugins.ts';
import { giveSampleProject, PROJECT_REPLIES } from '../e2e/sample-projects.ts';
import { giveSampleSkills } from '../e2e/sample-skills.ts';
import { giveSampleTeam } from '../e2e/sample-team.ts';
import { giveSampleTasks } from '../e2e/sample-tasks.ts';
import { writeSamplePrograms } from '../e2e/sample-programs.ts';
import { addSampleConnectors } from '../e2e/sample-connectors.ts';
import { chargedInTheCloud, sampleUsage } from '../e2e/sample-usage.ts';
import { writeSampleTemplates } from '../e2e/sample-templates.ts';
import { writeThemes } from '../e2e/sample-themes.ts';
import { startCloud } from '../e2e/stand-ins/cloud/cloud.ts';
import { startConnectorServer } from '../e2e/stand-ins/connector-server.ts';
import { startPackageRegistry } from '../e2e/stand-ins/package-registry.ts';

/** Shows the screen at an address, with the right panel open or closed. */
const go =
  (address: string, panel = false) =>
  async (page: Page): Promise<void> => {
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
    await page.evaluate((hash) => (location.hash = hash), `#/${address}`);
    await page.waitForTimeout(200);
    // The screen before may have something unsaved.
    const leave = page.getByRole('button', { name: 'Discard changes' });
    if (await leave.isVisible()) await leave.click();
    await page.locator('.cvl-screen > router-outlet + *').waitFor();
    const toggle = page.getByRole('button', { name: 'Toggle right panel' });
    if ((await toggle.getAttribute('aria-pressed')) !== String(panel)) await toggle.click();
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    await page.mouse.move(0, 0);
    await page.waitForTimeout(200);
  };
const openPage = async (page: Page): Promise<void> => {
  await go(`page/${encodeURIComponent('Launch/Launch plan.md')}`, true)(page);
  await page.locator('.cm-content').getByText('Launch plan').first().waitFor();
};

const section =
  (name: string) =>
  async (page: Page): Promise<void> => {
    await go('settings')(page);
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name }).click();
    await page.getByRole('heading', { name, level: 1 }).waitFor();
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    await page.waitForTimeout(500);
  };

const panel =
  (name: string) =>
  async (page: Page): Promise<void> => {
    await openPage(page);
    await page.getByRole('tab', { name, exact: true }).click();
    await page.waitForTimeout(500);
  };

const tasksView =
  (name: string) =>
  async (page: Page): Promise<void> => {
    await go('tasks')(page);
    await page.getByRole('tab', { name, exact: true }).click();
    await page.waitForTimeout(500);
  };

const projectPart =
  (name: string) =>
  async (page: Page): Promise<void> => {
    await tasksView('Projects')(page);
    await page.getByRole('button', { name: 'Launch' }).last().click();
    await page.getByRole('tab', { name, exact: true }).click();
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    await page.waitForTimeout(500);
  };

async function say(page: Page, message: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Message' }).click();
  await page.keyboard.type(message);
  await page.keyboard.press('Enter');
}

const connector =
  (name: string) =>
  async (page: Page): Promise<void> => {
    await go('settings/integrations')(page);
    await page.getByRole('tab', { name: 'Connectors' }).click();
    await page.locator('cvl-connector-tile', { hasText: name }).click();
    await page.getByRole('heading', { name, level: 1 }).waitFor();
    await page.mouse.move(0, 0);
    await page.waitForTimeout(200);
  };

let skillsElsewhere = '';
const themesElsewhere = mkdtempSync(join(tmpdir(), 'corvelane-themes-'));
writeThemes(themesElsewhere);

/** How to reach each screen from any other. */
const screens: Readonly<Record<string, (page: Page) => Promise<void>>> = {
  home: async (page) => {
    await go('')(page);
    await page.getByText('asked you about').waitFor();
  },
  inbox: go('inbox'),
  page: openPage,
  folder: go('page/Launch'),
  'folder-page': async (page) => {
    await go('page/Notes')(page);
    await page.getByRole('button', { name: 'Create page' }).click();
    await page.locator('.cm-content').click();
    await page.keyboard.insertText('# Notes\nWhatever has no other place yet. On Fridays we sort it.');
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  },
  move: async (page) => {
    await openPage(page);
    await page.keyboard.press('Control+Shift+M');
    await page.getByRole('dialog').waitFor();
  },
  outline: panel('Outline'),
  info: panel('Info'),
  search: async (page) => {
    await openPage(page);
    await page.keyboard.press('Control+Shift+F');
    await page.getByRole('dialog').waitFor();
    await page.keyboard.type('press');
    await page.locator('cvl-result-preview .cvl-md').waitFor();
  },
  file: go('page/Budget.csv'),
  graph: async (page) => {
    await go('graph')(page);
    await page.waitForTimeout(3000); // until the dots have found their places
  },
  trash: async (page) => {
    const actor = { kind: 'user', id: 'local', displayName: 'Mara Lind' } as const;
    await askEngine(page, 'page.delete', { path: 'Notes/Monday.md', actor });
    await go('trash')(page);
    await page.getByText('Monday').last().waitFor();
  },
  chat: async (page) => {
    await panel('Chat')(page);
    await page.getByRole('button', { name: 'Past conversations' }).click();
    await page.getByRole('button', { name: 'The first lamps' }).click();
    await page.getByRole('button', { name: '3 steps' }).click();
    await say(page, 'Is the full stand still worth it? We could also wait for the autumn fair.');
    await page.locator('cvl-reply').getByText('A full stand').waitFor();
  },
  'chat-waiting': async (page) => {
    await panel('Chat')(page);
    const stop = page.getByRole('button', { name: 'Stop' });
    if (await stop.isVisible()) await stop.click();
    await stop.waitFor({ state: 'detached' });
    await page.getByRole('button', { name: 'New chat' }).click();
    await say(page, 'Would a shared table do?');
    await page.getByRole('button', { name: 'Yes, hold one' }).waitFor();
    await stop.waitFor({ state: 'detached' });
  },
  menu: async (page) => {
    await openPage(page);
    for (const key of ['F10', 'V', 'ArrowRight']) await page.keyboard.press(key);
  },
  palette: async (page) => {
    await openPage(page);
    await page.keyboard.press('Control+k');
    await page.getByRole('dialog').waitFor();
  },
  'palette-typed': async (page) => {
    await screens['palette']!(page);
    await page.keyboard.type('page');
  },
  canvas: async (page) => {
    await go(`page/${encodeURIComponent('Launch/Stand layout.excalidraw')}`)(page);
    await page.getByTestId('toolbar-rectangle').waitFor();
    await page.waitForTimeout(500);
  },
  'task-new': async (page) => {
    await go('task/new')(page);
    await page.getByLabel('Name').fill('Book the stand for June');
    await page.getByRole('radio', { name: 'Run on save' }).check();
  },
  task: async (page) => {
    await go(`task/${await writeSampleTask(page)}`)(page);
    const result = page.getByText('Three new texts').first();
    if (!(await result.isVisible())) await page.getByText('Started by you').click();
    await result.waitFor();
    await page.locator('cvl-task-page .cvl-page-shell').evaluate((shell) => shell.scrollTo(0, 0));
  },
  'task-runs': async (page) => {
    await screens['task']!(page);
    await page.locator('cvl-task-page .cvl-page-shell').evaluate((shell) => shell.scrollTo(0, 10_000));
  },
  'task-missing': go('task/tsk_gone'),
  'task-step': async (page) => {
    const id = await writeSampleTask(page);
    const { subtasks } = await askEngine(page, 'task.get', { id });
    await go(`task/${subtasks[1]!.id}`)(page);
  },
  'task-schedule': async (page) => {
    await screens['task-new']!(page);
    await page.getByRole('radio', { name: 'Scheduled', exact: true }).check();
    await page.getByRole('button', { name: 'Date' }).click();
    await page.getByRole('grid').waitFor();
  },
  'task-triggers': async (page) => {
    await screens['task-new']!(page);
    await page.getByRole('radio', { name: 'Recurring' }).check();
    await page.getByRole('button', { name: 'Weekly', exact: true }).click();
    await page.getByRole('button', { name: 'Folder: Any folder' }).click();
    for (const name of ['Launch', 'Reviewers']) await page.getByRole('menuitemcheckbox', { name }).click();
  },
  'task-failed': async (page) => {
    await go(`task/${await writeFailedTask(page)}`, true)(page);
    await page.getByText('Started by you').click();
    await page.getByRole('button', { name: 'Open chat' }).last().click();
    await page.locator('cvl-run-remedy').waitFor();
  },
  team: async (page) => {
    await go('team')(page);
    await page.getByRole('tab', { name: 'Agents' }).click();
    await page.getByText('Add from the library').waitFor();
  },
  'team-library': async (page) => {
    await screens['team']!(page);
    await page.getByRole('button', { name: 'Morning brief' }).click();
    await page.getByRole('dialog').waitFor();
  },
  'team-routines': async (page) => {
    await go('team')(page);
    await page.getByRole('tab', { name: 'Routines' }).click();
    await page.getByText('Pause all').or(page.getByText('Resume all')).waitFor();
  },
  'team-skills': async (page) => {
    await go('team')(page);
    await page.getByRole('tab', { name: 'Skills' }).click();
    await page.getByText('House style').waitFor();
  },
  agent: async (page) => {
    await go('agent/agt_scout')(page);
    await page.getByText('Works on its own').waitFor();
    await page.locator('.cvl-icon-grid svg').first().waitFor();
  },
  'agent-access': async (page) => {
    await screens['agent']!(page);
    await page.getByRole('heading', { name: 'Tools' }).evaluate((heading) => heading.scrollIntoView());
  },
  skill: async (page) => {
    await screens['team-skills']!(page);
    await page.getByRole('button', { name: /^Compare offers/ }).click();
    const replacing = { name: 'Offer sheet.csv', mimeType: 'text/csv', buffer: Buffer.from('') };
    await page.locator('cvl-form-file-list input[type=file]').setInputFiles(replacing);
    await page.getByText('replaces').waitFor();
  },
  'skill-new': async (page) => {
    await screens['team-skills']!(page);
    await page.getByRole('button', { name: 'New skill' }).click();
  },
  'skill-import': async (page) => {
    await screens['team-skills']!(page);
    await page.getByRole('button', { name: 'Import' }).click();
    await page.waitForTimeout(300);
  },
  'skill-import-found': async (page) => {
    await screens['skill-import']!(page);
    await page.getByLabel('Find a skill').fill(`local:${skillsElsewhere}`);
    await page.getByRole('checkbox', { name: 'Select Grilling' }).check();
  },
  'skill-import-read': async (page) => {
    await screens['skill-import-found']!(page);
    await page.getByRole('button', { name: 'Grilling' }).click();
    await page.getByRole('link', { name: 'questions.md' }).waitFor();
  },
  tasks: async (page) => {
    await go('tasks')(page);
    await page.getByRole('region', { name: 'Your turn' }).getByText('Failed').first().waitFor();
    await page.getByRole('region', { name: 'Your turn' }).getByText('Review').first().waitFor();
  },
  'tasks-list': tasksView('List'),
  'tasks-recurring': tasksView('Recurring'),
  'tasks-schedule': tasksView('Schedule'),
  'tasks-month': async (page) => {
    await tasksView('Schedule')(page);
    await page.getByRole('button', { name: 'month', exact: true }).click();
  },
  'task-templates': async (page) => {
    await askEngine(page, 'task.saveAsTemplate', { id: await writeSampleTask(page) });
    await go('task-templates')(page);
    await page.getByRole('button', { name: 'Use template' }).waitFor();
  },
  projects: tasksView('Projects'),
  project: async (page) => {
    await projectPart('Definition of done')(page);
    const evidence = page.getByRole('button', { name: 'Evidence for Press photos are in the press kit' });
    if ((await evidence.getAttribute('aria-expanded')) !== 'true') await evidence.click();
  },
  'project-threads': projectPart('Threads'),
  'project-files': projectPart('Files'),
  'project-routines': projectPart('Routines'),
  'project-narrow': async (page) => {
    await projectPart('Threads')(page);
    await page.getByRole('article', { name: 'Write the first letters' }).getByRole('button').last().click();
    await page.getByRole('button', { name: 'Definition of done, threads, files and routines' }).click();
    await page.waitForTimeout(500);
  },
  'project-new': async (page) => {
    await go('project/new')(page);
    await page.getByLabel('Name', { exact: true }).fill('Dusk: the small one');
    await page.getByRole('button', { name: 'Advanced' }).click();
  },
  integrations: go('settings/integrations'),
  'integrations-servers': async (page) => {
    await go('settings/integrations')(page);
    await page.getByRole('tab', { name: 'MCP servers' }).click();
  },
  connector: connector('Notion'),
  'connector-setup': connector('Slack'),
  'connector-add': async (page) => {
    await screens['integrations-servers']!(page);
    await page.getByRole('button', { name: 'Add custom server' }).click();
    await page.getByRole('dialog').waitFor();
  },
  templates: async (page) => {
    await go('templates')(page);
    await page.getByRole('region', { name: 'Featured' }).waitFor();
    await page.waitForTimeout(500); // for the covers
  },
  template: async (page) => {
    await go('template/supplier-watch')(page);
    await page.getByText('How it works').waitFor();
    await page.waitForTimeout(500);
  },
  'template-install': async (page) => {
    await screens['template']!(page);
    await page.getByRole('button', { name: 'Install', exact: true }).first().click();
    await page.getByRole('dialog').waitFor();
  },
  'template-install-plan': async (page) => {
    await screens['template-install']!(page);
    await page.getByRole('button', { name: 'Next' }).click();
    await page.getByText('Nothing is ever replaced.').waitFor();
  },
  plugins: section('Plugins'),
  plugin: go('settings/plugins/reading-list'),
  'plugin-pane': async (page) => {
    await go('plugin/reading-list/library')(page);
    await page.frameLocator('iframe').getByText('3 books').waitFor();
  },
  'plugin-panel': async (page) => {
    await panel('Reading list')(page);
    await page.frameLocator('iframe').getByText('Dune').waitFor();
  },
  account: section('Account'),
  'settings-providers': section('AI providers'),
  'settings-appearance': section('Appearance'),
  'theme-import': async (page) => {
    await screens['settings-appearance']!(page);
    await page.getByRole('button', { name: 'Add theme…' }).click();
    await page.getByLabel('Source').fill(`local:${themesElsewhere}`);
    await page.getByRole('checkbox', { name: 'First light' }).check();
    await page.getByRole('checkbox', { name: 'Carbon copy' }).check();
  },
  'settings-files': section('Files and links'),
  'settings-storage': section('Storage'),
  'settings-shortcuts': section('Keyboard shortcuts'),
  'settings-machine': section('Machine resources'),
  'settings-about': section('About'),
  help: go('help'),
};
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
rmSync(themesElsewhere, { recursive: true });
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
      skillsElsewhere = giveSampleSkills(app);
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
