/*
 * Follows tasks across the lanes, the templates, the list and the calendar of one running app.
 * Work is set up through askEngine or by writing files, acted on through the page, and judged by
 * where a card or row turns up. The tests share the page and its tasks and must run in order: the
 * template test begins on the task page that the test before it left open. Page errors are
 * gathered over the whole run and judged once at the end.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';

// The work of agents on the tasks screen, as it moves.

let app: ChatApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  app = await openChatApp();
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  // Closing comes before the check, so a failed check does not leave the app running.
  await app?.close();
  expect(problems).toEqual([]);
});

const lane = (name: string): Locator => page.getByRole('region', { name, exact: true });
/**
 * A card is sought inside a lane, so waiting for it there also proves that it has moved.
 */
const card = (within: string, name: string): Locator => lane(within).getByRole('article', { name, exact: true });
const button = (within: Locator, name: string): Locator => within.getByRole('button', { name, exact: true });

test('a task goes from lane to lane as its work does', async () => {
  await button(page.locator('cvl-sidebar'), 'Tasks').click();
  await lane('To-Do').getByText('Nothing to do yet.').waitFor();

  const prompt = 'Shorten the shop page';
  await askEngine(page, 'task.create', { name: 'Shop page', agent: 'agt_quill', prompt, requireReview: true });
  // Starts as a function that does nothing. A Promise runs its executor at once, so each
  // replyLater call puts the release of its own answer here. finish therefore frees the latest
  // answer, and must be called before the next one is prepared.
  let finish = (): void => undefined;
  const replyLater = (text: string): void =>
    app.models.reply({ text, endsAfter: new Promise((resolve) => (finish = resolve)) });
  // The answer is held back, which keeps the card in Running long enough to be looked at.
  replyLater('Shorter now.');
  await button(card('To-Do', 'Shop page'), 'Run now').press('Enter');
  await card('Running', 'Shop page').getByRole('img', { name: 'Running' }).waitFor();
  // Who works with the keyboard goes with the card.
  await page.locator('[aria-label=Running] [aria-label="Shop page"]:focus').waitFor();
  // Counted once without waiting, which is enough because the card has already been seen in
  // Running.
  expect(await card('To-Do', 'Shop page').count()).toBe(0);

  finish();
  // A locator is looked up anew at each use, so this one serves again when the card returns after
  // the changes.
  const review = card('Your turn', 'Shop page');
  await review.getByRole('textbox', { name: 'What needs to change?' }).fill('Keep the price.');
  replyLater('The price is back.');
  await button(review, 'Request changes').press('Enter');
  await card('Running', 'Shop page').waitFor();
  // Polled because the card may reach Running before the model has been asked; until the first
  // request `asked` has no last entry.
  await expect.poll(() => app.models.asked.at(-1)?.lastText).toContain('Keep the price.');
  finish();
  await button(review, 'Approve').press('Enter');
  await card('Done', 'Shop page').getByText('Done', { exact: true }).waitFor();
  await button(card('Done', 'Shop page'), 'Open chat').click();
  await page.locator('cvl-agent-panel').getByText('The price is back.').waitFor();
});

test('what a person does is ticked off on its card', async () => {
  await askEngine(page, 'task.create', { name: 'Send samples', prompt: '' });
  await button(card('To-Do', 'Send samples'), 'Mark done').press('Enter');
  await card('Done', 'Send samples').waitFor();
  // Enter on the card itself opens the task. The next test starts from that page.
  await card('Done', 'Send samples').press('Enter');
  await page.waitForURL(/#\/task\//);
});

test('a saved task becomes a template, which begins others', async () => {
  await button(page.locator('cvl-task-page'), 'Save as template').click();
  await page.evaluate(() => (location.hash = '#/tasks'));
  await button(page.locator('cvl-tasks'), 'Templates').click();
  const template = page.getByRole('article', { name: 'Send samples' });
  await button(template, 'Use template').click();
  await page.waitForURL(/#\/task\/new\?template=/);
  // The address changes before the form is filled, so the value is polled.
  await expect.poll(() => page.getByLabel('Name', { exact: true }).inputValue()).toBe('Send samples');
  await button(page.locator('cvl-save-row'), 'Discard').click();
  await page.evaluate(() => (location.hash = '#/task-templates'));
  await button(template, 'Delete Send samples').click();
  await button(page.getByRole('dialog'), 'Delete template').click();
  await page.getByText('No task templates yet.').waitFor();
});

test('the list finds a task among a thousand, and lets one rest', async () => {
  const tab = (name: string): Locator => page.getByRole('tab', { name, exact: true });
  const folder = join(app.workspace, 'Team/Tasks');
  mkdirSync(folder, { recursive: true });
  // The files go straight to disk, past the engine, with ids from tsk_errand0 to tsk_errand999.
  for (let nth = 0; nth < 1000; nth++) {
    writeFileSync(join(folder, `Errand ${nth}.md`), `---\nid: tsk_errand${nth}\n---\nRun the errand.\n`);
  }
  // Without quotes, YAML can take this value for a date and not for text. The list is expected to
  // say so further down.
  writeFileSync(join(folder, 'Pay.md'), '---\nid: tsk_pay\nat: 2030-01-01T09:00:00Z\n---\nPay.\n');
  // The parent is an id that no task here has, so this one opens as a step and is later turned
  // into a task.
  writeFileSync(join(folder, 'Count.md'), '---\nid: tsk_count\nparent: tsk_gone\n---\nCount.\n');
  // 17:00 from Monday to Friday, which is the time the row must name as next.
  const schedule = '0 17 * * 1-5';
  await askEngine(page, 'task.create', { name: 'Press questions', agent: 'agt_scout', prompt: 'Answer.', schedule });
  await page.evaluate(() => (location.hash = '#/tasks'));
  await tab('List').click();
  const list = page.locator('cvl-tasks-list');
  await list.getByRole('status').getByText('1000').waitFor();
  // Far fewer rows than tasks may stand in the page: the list draws just a part of them at a time.
  expect(await list.locator('.cvl-line-item').count()).toBeLessThan(100);
  await list.getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Scout' }).click();
  // Of the tasks made here, only Press questions belongs to Scout.
  await expect.poll(() => list.locator('.cvl-task-rows .cvl-line-item').allInnerTexts()).toHaveLength(1);

  await tab('Recurring').click();
  const row = page.getByRole('article', { name: 'Press questions' });
  await row.getByText(/^Next: .* 17:00$/).waitFor();
  await row.getByRole('switch', { name: 'Pause Press questions' }).press('Space');
  await row.getByText('Paused').waitFor();
  await row.getByRole('button', { name: 'Press questions' }).press('Enter');
  await page.waitForURL(/#\/task\//);

  // What never runs says why, and can be mended.
  await page.evaluate(() => (location.hash = '#/tasks'));
  await tab('List').click();
  await list.getByText('put the date in quotes').waitFor();
  await list.getByRole('button', { name: 'Count' }).press('Enter');
  await button(page.locator('cvl-step-page'), 'Make it a task').press('Enter');
  await button(page.locator('cvl-task-page'), 'Mark done').waitFor();
});

test('the calendar shows what will run and what has, and opens it', async () => {
  // Two days of 86,400,000 milliseconds each, so the task lies ahead whenever the test runs.
  const at = new Date(Date.now() + 2 * 86_400_000);
  await askEngine(page, 'task.create', { name: 'Thank the guests', prompt: 'Thank them.', at: at.toISOString() });
  await page.evaluate(() => (location.hash = '#/tasks'));
  await page.getByRole('tab', { name: 'Schedule', exact: true }).click();
  const calendar = page.locator('cvl-schedule');
  await calendar.getByRole('button', { name: 'Month' }).press('Enter');
  // The day may fall in the next month: from 30 April it is 2 May, and one step forward is needed.
  // Two days can never skip a whole month, so one step is enough.
  if (at.getMonth() !== new Date().getMonth()) await button(calendar, 'Next month').press('Enter');
  // The first press leads to the day, whose heading is its weekday; the second, on the button with
  // exactly this name, opens the task.
  await calendar.getByRole('button', { name: 'Thank the guests' }).press('Enter');
  await calendar.getByRole('heading', { name: at.toLocaleDateString('en-US', { weekday: 'long' }) }).waitFor();
  await button(calendar, 'Thank the guests').press('Enter');
  await page.waitForURL(/#\/task\//);
});
