/*
 * Drives the page of a single task, first by filling in a new one and then by typing into one
 * while the engine changes it from behind. One app and one page are opened before the tests and
 * shared by them, together with a list of page errors. Input goes in through the page or through
 * askEngine, and results are read back from the page, the engine or the files of the workspace.
 * Each test opens the address it needs, so the second does not build on the task of the first.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { type ChatApp, keptForms, openChatApp } from './chat-app.ts';

// A task from its first word to its result, as a person has it done.

let app: ChatApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  app = await openChatApp();
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
// If opening the app fails, `app` is still unassigned; the optional call keeps the teardown from
// adding an error of its own.
afterAll(() => app?.close());
// splice(0) hands over the errors and empties the list in one go, so an error counts against the
// test it came up in and not against the next as well.
afterEach(() => expect(problems.splice(0)).toEqual([]));

/**
 * Only the hash changes, so the page is not loaded anew and the app keeps what it holds in memory.
 */
const go = (address: string): Promise<string> => page.evaluate((hash) => (location.hash = hash), `#/${address}`);
const screen = (): Locator => page.locator('cvl-task-page');
const button = (name: string | RegExp): Locator => screen().getByRole('button', { name, exact: true });
const prompt = (): Locator => screen().getByRole('group', { name: 'Prompt' }).getByRole('textbox');
/**
 * Reads once and does not wait, so callers first wait for a sign of the save or poll around it.
 */
const onDisk = (name: string): string => readFileSync(join(app.workspace, 'Team/Tasks', name), 'utf8');

async function pick(control: string, option: string): Promise<void> {
  await screen().getByRole('combobox', { name: control }).first().click();
  // Options are sought in the whole page, as the open list need not lie inside the task screen.
  await page.getByRole('option').filter({ hasText: option }).click();
}
/** Lets files fall onto an element, as from the desktop. */
async function dropFile(target: Locator, name: string): Promise<void> {
  // A DataTransfer exists only in the browser, so it is built there and passed on as a handle;
  // both events then carry the same file.
  const dataTransfer = await page.evaluateHandle((fileName) => {
    const transfer = new DataTransfer();
    transfer.items.add(new File(['Lamps: 500'], fileName));
    return transfer;
  }, name);
  for (const type of ['dragover', 'drop']) await target.dispatchEvent(type, { dataTransfer });
}

test('a task is written, planned, given files and steps in their order, run and judged', async () => {
  await go('task/new');
  await screen().getByLabel('Name').fill('Weekly figures');
  await pick('Agent', 'Scout');
  await screen().getByRole('radio', { name: 'Recurring' }).check();
  await button('Weekly').click();
  await screen().getByText('Every Monday at 09:00').waitFor();
  await prompt().fill('Sum up the week.');
  await dropFile(screen().getByRole('group', { name: 'Files' }).first(), 'stock.txt');
  await screen().getByText('stock.txt').waitFor();

  // The index follows the order of adding: 0 is the letter, 1 is the count. It picks the name
  // field of the step just added, which relies on new steps going to the end.
  for (const [n, name] of ['Write the letter', 'Count the lamps'].entries()) {
    await button('Add subtask').last().click();
    await screen().locator('[id^=subtask-name-]').nth(n).fill(name);
  }
  // The last switch belongs to the count, which was added second. That is why the run stops for
  // approval with the number of lamps as its result.
  await screen().getByRole('switch', { name: 'Needs your approval' }).last().check();
  // The letter comes second: its handle is dragged below the other step.
  for (const step of ['Write the letter', 'Count the lamps']) await button(new RegExp(`^${step}`)).click();
  // first() finds something as long as one name field is left, so this waits until both steps are
  // closed. The handles are measured after that, since closing the steps moves them.
  await screen().locator('[id^=subtask-name-]').first().waitFor({ state: 'detached' });
  const handle = button('Reorder Write the letter');
  const [from, to] = [await handle.boundingBox(), await button('Reorder Count the lamps').boundingBox()];
  await page.mouse.move(from!.x + 8, from!.y + 8);
  await page.mouse.down();
  // The pointer travels in eight moves, so the page sees a drag and not a single jump. It ends 20
  // pixels below the top of the other handle, having gripped its own at 8.
  await page.mouse.move(to!.x + 8, to!.y + 20, { steps: 8 });
  await page.mouse.up();
  const steps = screen().locator('.cvl-step-name > span:first-of-type');
  await expect.poll(() => steps.allInnerTexts()).toEqual(['Count the lamps', 'Write the letter']);

  await prompt().press('Control+End');
  await prompt().press('Control+s');
  await page.waitForURL(/task\/tsk_/);
  await screen().getByText('All changes saved').waitFor();
  // The form stays as it was, and Tab leads through it.
  await page.keyboard.press('Tab');
  await button('Add files').and(page.locator(':focus')).waitFor();
  // Minute 0, hour 9, weekday 1: the cron form of the Monday at 09:00 shown earlier.
  expect(onDisk('Weekly figures.md')).toContain('0 9 * * 1');
  expect(readdirSync(app.workspace, { recursive: true }).join()).toContain('stock.txt');

  // The answer is laid ready before the run starts. Its asterisks are gone in the text awaited
  // below, so the result is shown as formatted text.
  app.models.reply({ text: 'There are **500** lamps.' });
  await button('Run now').click();
  await screen().locator('.cvl-task-head').getByText('Your turn').waitFor();
  await screen().getByText('Started by you').click();
  await screen().getByRole('region', { name: 'Result' }).getByText('There are 500 lamps.').waitFor();

  // Approval lets two more answers be used, and the result must show the second, not the letter.
  app.models.reply({ text: 'Dear Priya' }, { text: 'A good week.' });
  await screen().getByRole('region', { name: 'Your turn' }).getByRole('button', { name: 'Approve' }).press('Enter');
  await screen().getByRole('region', { name: 'Result' }).getByText('A good week.').waitFor();
});

test('what somebody is typing survives changes behind it, and the window', async () => {
  const { id } = await askEngine(page, 'task.create', { name: 'Book the stand', prompt: 'The small one.' });
  await go(`task/${id}`);
  await prompt().click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type(' Near the east door.');
  // Carries the old prompt on purpose: the new name must arrive, while the words typed meanwhile
  // must stay in the field.
  const theirs = { id, name: 'Book a stand', prompt: 'The small one.', on: [] };
  await askEngine(page, 'task.update', theirs);
  await screen().getByRole('heading', { name: 'Book a stand' }).waitFor();
  await askEngine(page, 'task.markDone', { id });
  await screen().locator('.cvl-task-head').getByText('Done', { exact: true }).waitFor();
  expect(await prompt().innerText()).toBe('The small one. Near the east door.');
  await button('Add subtask').last().click();
  await screen().locator('[id^=subtask-name-]').fill('Choose the lamps');
  await askEngine(page, 'task.update', { ...theirs, subtasks: [{ name: 'Call the fair', prompt: '' }] });
  // Their step has to appear beside the unsaved one before the test goes on; the order checked at
  // the end is own step first, then theirs.
  await button('Reorder Call the fair').waitFor();

  await dropFile(screen().getByRole('group', { name: 'Files' }).first(), 'hall plan.txt');
  // The reload must wait until the dropped file is among the kept forms, or it could be lost with
  // the page.
  await expect.poll(() => keptForms(app)).toContain('keptFile');

  await page.reload();
  await screen().getByText('Unsaved changes').waitFor();
  await screen().getByText('hall plan.txt').waitFor();
  await expect.poll(() => prompt().innerText()).toBe('The small one. Near the east door.');
  await page.keyboard.press('Control+s');
  await screen().getByText('Unsaved changes').waitFor({ state: 'detached' });
  // The file bears the name given from behind and the text typed here, so the save joins both
  // sides.
  await expect.poll(() => onDisk('Book a stand.md')).toContain('Near the east door.');
  const { subtasks } = await askEngine(page, 'task.get', { id });
  expect(subtasks.map(({ name }) => name)).toEqual(['Choose the lamps', 'Call the fair']);

  await button('Delete this task').press('Enter');
  await page.getByRole('button', { name: 'Delete task' }).press('Enter');
  await page.waitForURL(/#\/tasks/);
});
