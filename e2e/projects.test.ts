/*
 * Takes one project from its creation to its pause, with scripted model replies in place of real
 * agents. Each reply has a pattern for the message that it answers, and one of them is held back
 * by a promise, so the test decides when the agent's work meets the person's typing. The results
 * are checked on the page and in the files below the workspace's "Data" folder. The later steps
 * build on the earlier ones, from the ticked item to the counts in the header.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { barriers } from './barriers.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';

// A project that begins on a folder with pages of its own, while agents and the person work on it at the same time.

let app: ChatApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  app = await openChatApp();
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  await app?.close();
  expect(problems).toEqual([]);
});

const onDisk = (path: string): string => join(app.workspace, 'Data', path);
const screen = (): Locator => page.locator('cvl-project-page');
const button = (name: string): Locator => screen().getByRole('button', { name, exact: true });
const tab = (name: string): Locator => page.getByRole('tab', { name, exact: true });
/**
 * The agent names the item by exactly these words when it ticks it, and the labels on the page
 * contain them too, so all of them share this constant.
 */
const FITS = 'The shop page fits on one screen';

test('agents carry a project on while the person writes in it, and neither loses a word', async () => {
  // The folder has this page before the project exists; the last check of the file looks for the
  // sentence again, after the goal has been saved into it.
  writeFileSync(onDisk('Launch/Launch.md'), 'Jonas has the keys to the hall.\n');
  let finish = (): void => undefined;
  // A promise runs its function at once, so `finish` is already the real resolver when the next
  // statement runs.
  const finished = new Promise<void>((resolve) => (finish = resolve));
  const evidence = { text: 'It ends above the fold.', paths: ['Short page.md'] };
  // The replies are set before the project is created, since its creation is what the first one
  // answers. The one for the shop page stays open until `finish` is called, which keeps the review
  // and its tick from coming early.
  app.models.reply(
    {
      to: '^This project was just created',
      calls: [
        { name: 'define_done', input: { add: [FITS, 'Six reviewers have a lamp'] } },
        { name: 'create_task', input: { agent: 'agt_quill', title: 'Shop page', prompt: 'Shorten the shop page' } },
      ],
    },
    {
      to: '^Shorten the shop page',
      calls: [{ name: 'write_file', input: { path: 'Launch/Short page.md', content: 'One lamp.' } }],
      endsAfter: finished,
    },
    {
      to: '^Review the thread "Shop page"',
      calls: [{ name: 'mark_done', input: { item: FITS, status: 'done', evidence } }],
    },
    { to: '^Ticked', text: 'It **fits** now.' },
  );

  await page.getByRole('button', { name: 'Tasks', exact: true }).click();
  await tab('Projects').click();
  await page.getByRole('button', { name: 'New project' }).click();
  await page.getByLabel('Name', { exact: true }).fill('Launch');
  await screen().getByRole('group', { name: 'Goal' }).getByRole('textbox').fill('Get Dusk ready.');
  await button('Advanced').click();
  await screen().getByRole('combobox', { name: 'Folder' }).fill('Launch');
  await button('Create project').click();

  // The review ticks the very item that the person is rewording.
  const item = screen().getByRole('textbox', { name: `Item: ${FITS}` });
  await item.click();
  await page.keyboard.press('End');
  await page.keyboard.type(', also on a phone');
  await tab('Threads').waitFor();
  // Only now may the task end: the new words are typed but not yet confirmed with Enter.
  finish();
  // The checkbox still goes by the old words, because the rewording is not confirmed; the text
  // field must keep the typed ones through the tick.
  await screen().getByRole('checkbox', { name: FITS, checked: true }).waitFor();
  expect(await item.inputValue()).toBe(`${FITS}, also on a phone`);
  // Enter confirms the rewording. The item has to keep its tick under the new name, on the page
  // and then in the file.
  await page.keyboard.press('Enter');
  await screen()
    .getByRole('checkbox', { name: `${FITS}, also on a phone`, checked: true })
    .waitFor();
  await expect
    .poll(() => readFileSync(onDisk('Launch/Definition of done.md'), 'utf8'))
    .toContain(`- [x] ${FITS}, also on a phone\n`);

  await tab('Threads').click();
  await screen().getByRole('region', { name: 'Done' }).getByText('It fits now.').waitFor();
  await tab('Files').click();
  await screen().getByRole('article', { name: 'Short page' }).waitFor();
  await screen().getByRole('article', { name: 'Launch plan' }).waitFor();
  const header = screen().locator('cvl-project-header');
  // The agent defined two items and ticked one, hence "1 of 2". The pattern leaves the amount
  // spent open.
  await header.getByText(/^1 of 2 done · ~.* \/ \$25 this month · Assistant$/).waitFor();

  expect(await barriers(page, 'main')).toEqual([]);

  const message = screen().getByRole('textbox', { name: 'Message' });
  // This draft is never sent. It has to be there still after the visit to the settings.
  await message.fill('Who has the keys?');
  await button('More actions').click();
  await page.getByRole('menuitem', { name: 'Project settings…' }).click();
  const goal = screen().getByRole('group', { name: 'Goal' }).getByRole('textbox');
  await goal.click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('Hurry. ');
  const { projects } = await askEngine(page, 'project.list', {});
  // Changes the project behind the open settings, while the goal has unsaved words. The count goes
  // from 1 of 2 to 1 of 3.
  await askEngine(page, 'project.items', { id: projects[0]!.id!, op: { kind: 'add', text: 'One test order' } });
  // `attached` asks only that the text is in the document, not that it can be seen; the wait for a
  // visible header comes after saving.
  await header.getByText('1 of 3 done').waitFor({ state: 'attached' });
  await button('Back to the project').click();
  await page.getByRole('button', { name: 'Keep editing' }).click();
  expect(await goal.innerText()).toContain('Hurry. Get Dusk ready.');
  await button('Save').click();
  await header.waitFor();
  expect(await message.innerText()).toBe('Who has the keys?');
  const written = readFileSync(onDisk('Launch/Launch.md'), 'utf8');
  expect(written).toContain('Hurry. Get Dusk ready.');
  expect(written).toContain('Jonas has the keys to the hall.');

  await button('Pause').click();
  await header.getByText('Paused').waitFor();
  // `isDisabled` looks once and doesn't retry, so "Paused" has to be waited for first.
  expect(await button('Start a thread').isDisabled()).toBe(true);
  await button('Back to projects').click();
  await page.getByRole('region', { name: 'Projects' }).getByText('Paused').waitFor();
});
