import type { Page } from 'playwright-core';
import { askEngine } from '../../e2e/ask-engine.ts';
import { writeFailedTask, writeSampleTask } from '../../e2e/sample-task.ts';

/** Folders beside the workspace that somebody imports from. */
export const elsewhere = { skills: '', themes: '' };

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

export const section =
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

const MARA = { kind: 'user', id: 'local', displayName: 'Mara Lind' } as const;
async function tagPages(page: Page): Promise<void> {
  for (const [path, tags] of [
    ['Launch/Launch plan.md', ['launch', 'fair']],
    ['Launch/Press kit.md', ['launch', 'press']],
  ] as const) {
    await askEngine(page, 'page.patchFrontmatter', { path, patch: { tags: [...tags] }, actor: MARA });
  }
}

/** How to reach each screen from any other. */
export const screens: Readonly<Record<string, (page: Page) => Promise<void>>> = {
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
  history: async (page) => {
    await tagPages(page);
    await panel('History')(page);
  },
  tags: async (page) => {
    await tagPages(page);
    await go('tags')(page);
    await page.getByRole('button', { name: '#launch' }).click();
  },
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
    await askEngine(page, 'page.delete', { path: 'Notes/Monday.md', actor: MARA });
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
    await page.getByLabel('Find a skill').fill(`local:${elsewhere.skills}`);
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
    await page.getByLabel('Source').fill(`local:${elsewhere.themes}`);
    await page.getByRole('checkbox', { name: 'First light' }).check();
    await page.getByRole('checkbox', { name: 'Carbon copy' }).check();
  },
  'settings-files': section('Files and links'),
  'settings-storage': section('Storage'),
  'settings-search': section('Search'),
  'settings-import': section('Import'),
  'settings-privacy': section('Privacy'),
  'settings-diagnostics': section('Diagnostics'),
  'settings-shortcuts': section('Keyboard shortcuts'),
  'settings-machine': section('Machine resources'),
  'settings-about': section('About'),
  help: go('help'),
};
