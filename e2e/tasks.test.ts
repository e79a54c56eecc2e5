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
  page.setDefaultTimeout(15_000);
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  await app?.close();
  expect(problems).toEqual([]);
});

const lane = (name: string): Locator => page.getByRole('region', { name, exact: true });
const card = (within: string, name: string): Locator => lane(within).getByRole('article', { name, exact: true });
const button = (within: Locator, name: string): Locator => within.getByRole('button', { name, exact: true });

test('a task goes from lane to lane as its work does', async () => {
  await button(page.locator('cvl-sidebar'), 'Tasks').click();
  await lane('To-Do').getByText('Nothing to do yet.').waitFor();

  const prompt = 'Shorten the shop page';
  await askEngine(page, 'task.create', { name: 'Shop page', agent: 'agt_quill', prompt, requireReview: true });
  let finish = (): void => undefined;
  app.models.reply({ text: 'Shorter now.', endsAfter: new Promise((resolve) => (finish = resolve)) });
  await button(card('To-Do', 'Shop page'), 'Run now').press('Enter');
  await card('Running', 'Shop page').getByRole('img', { name: 'Running' }).waitFor();
  expect(await card('To-Do', 'Shop page').count()).toBe(0);

  finish();
  const review = card('Your turn', 'Shop page');
  await review.getByRole('textbox', { name: 'What needs to change?' }).fill('Keep the price.');
  app.models.reply({ text: 'The price is back.' });
  await button(review, 'Request changes').press('Enter');
  await expect.poll(() => app.models.asked.at(-1)?.lastText).toContain('Keep the price.');
  await button(review, 'Approve').press('Enter');
  await card('Done', 'Shop page').getByText('Done', { exact: true }).waitFor();
  await button(card('Done', 'Shop page'), 'Open chat').click();
  await page.locator('cvl-agent-panel').getByText('The price is back.').waitFor();
});

test('what a person does is ticked off on its card', async () => {
  await askEngine(page, 'task.create', { name: 'Send samples', prompt: '' });
  await button(card('To-Do', 'Send samples'), 'Mark done').press('Enter');
  await card('Done', 'Send samples').waitFor();
  await card('Done', 'Send samples').press('Enter');
  await page.waitForURL(/#\/task\//);
});
