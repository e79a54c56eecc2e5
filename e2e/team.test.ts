/*
 * Leads a sample team through the page and compares what it shows with the agents' files in the
 * workspace. The first test adds an agent from the library and pauses and resumes routines; the
 * second takes one agent from creation through outside changes and a new name to the trash. Both
 * share one app and page and begin at the Team button. Files are mostly read right after the page
 * reports success, so those waits must stay ahead of the reads.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { barriers } from './barriers.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';
import { giveSampleTeam } from './sample-team.ts';

// The team as a person leads it: who is in it, who joins, and who works by themselves.

let app: ChatApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  app = await openChatApp();
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
  // Takes the opened app, so it cannot move ahead of openChatApp.
  giveSampleTeam(app);
});
afterAll(async () => {
  await app?.close();
  expect(problems).toEqual([]);
});

const button = (name: string): Locator => page.getByRole('button', { name, exact: true });
const field = (name: string): Locator => page.getByLabel(name, { exact: true });
const agentPage = (name: string): string => join(app.workspace, `Team/Agents/${name}.md`);
/**
 * A card is told by the button it holds and not by its own text, which also contains the state and
 * other words.
 */
const card = (name: string): Locator => page.getByRole('listitem').filter({ has: button(name) });

test('an agent joins from the library, and routines rest and go on', async () => {
  await button('Team').click();
  await card('Margin').getByText('Inactive').waitFor();
  await page.getByRole('searchbox').fill('morning');
  // The search leaves none of the team's own agents, while the library still offers a match to
  // add.
  await page.getByText('No agents yet. Add one from the library.').waitFor();
  await button('Morning brief').click();
  await button('Add agent').click();
  await card('Morning brief').getByText('Proposes for review').waitFor();
  // Read once without polling: the new card is taken as the sign that the page has been written.
  const added = readFileSync(join(app.workspace, 'Team/Agents/Morning brief.md'), 'utf8');
  expect(added).toContain('library: morning-brief');
  // Its folder is made after its page.
  await expect.poll(() => existsSync(join(app.workspace, 'Data/News'))).toBe(true);

  await page.getByRole('tab', { name: 'Routines' }).click();
  const routine = page.getByRole('article', { name: 'Morning brief' });
  await routine.getByRole('switch', { name: 'Pause Morning brief routine' }).click();
  await routine.getByText('Paused').waitFor();
  // Resuming starts the routine paused by hand, but Margin must remain inactive.
  await button('Resume all').click();
  await routine.getByText(/^next /).waitFor();
  await page.getByRole('article', { name: 'Margin' }).getByText('Inactive').waitFor();
  await button('Pause all').click();
  // The offer to resume comes back once the pause has taken hold.
  await button('Resume all').waitFor();
});

test('an agent is made, goes on while others change its page, and retires', async () => {
  await button('Team').click();
  await page.getByRole('tab', { name: 'Agents' }).click();
  await page.keyboard.press('Control+k');
  // Asking for the focused input makes sure the dialog is ready for the Enter that follows.
  await page.getByRole('dialog').locator('input:focus').fill('New agent');
  await page.keyboard.press('Enter');
  // The name must have the focus from the start. Quill is taken, so the form has to object before
  // a free name is entered.
  await field('Name').and(page.locator(':focus')).fill('Quill');
  await page.getByText('An agent named Quill already exists.').waitFor();
  await field('Name').fill('Ledger');
  await field('Role').fill('Counts');
  await page.getByLabel('Search icons').fill('calculator');
  await button('Icon: calculator').click();
  await field('Per month (USD)').fill('20');
  // The instructions are an editor and not a plain input, so they are clicked and typed with the
  // keyboard.
  await page.locator('cvl-agent-detail .cm-content').click();
  await page.keyboard.type('Count twice.');
  await page.getByRole('switch', { name: 'Works on its own' }).check();
  // Working alone needs something to set it off; the weekly schedule chosen next supplies it.
  await page.getByText('Add a schedule or event to enable this routine.').waitFor();
  await button('Weekly').click();
  await field('Folders and pages').fill('Laun');
  await page
    .getByRole('option', { name: /^Launch/ })
    .first()
    .click();
  await button('Remove Launch').waitFor();
  await page.getByRole('checkbox', { name: /^Web search/ }).uncheck();
  await page.getByRole('checkbox', { name: /^Scout/ }).check();
  await page.getByText('Can hand work to 1 agent').waitFor();
  await button('Save').click();
  await page.getByText("Saved to the agent's page.").waitFor();
  await page.getByText(/^next /).waitFor();
  const made = readFileSync(agentPage('Ledger'), 'utf8');
  // Each piece is sought by itself, so the order of the lines in the file does not matter.
  for (const line of [
    'role: Counts',
    'icon: calculator',
    'monthlyBudgetUsd: 20',
    'Count twice.',
    '- Launch',
    'webSearch: false',
    '- agt_scout',
    'schedule: ',
  ]) {
    expect(made).toContain(line);
  }
  expect(await barriers(page)).toEqual([]);

  // With the m flag, ^ and $ hold at each line, so the first group is the rest of the id line. The
  // memory folder is named by this id and not by the agent's name.
  const id = /^id: (.+)$/m.exec(made)![1]!;
  const memory = join(app.workspace, 'Team/Agents/memory', id, 'Prices need a date.md');
  mkdirSync(dirname(memory), { recursive: true });
  writeFileSync(memory, '---\ndescription: Beside every price.\ntype: feedback\n---\nWrite the day too.\n');
  // The memory was written behind the app, so the test waits until the engine counts it before
  // opening the dialog.
  await expect.poll(async () => (await askEngine(page, 'memory.list', { agentId: id })).memories.length).toBe(1);
  await button('Memory').click();
  await page.getByRole('button', { name: /^Prices need a date/ }).click();
  await page.getByText('Write the day too.').waitFor();
  await button('Forget Prices need a date').click();
  // The first button only asks; this one confirms.
  await button('Forget').click();
  await page.getByText('No memories yet.').waitFor();
  await button('Close').click();
  expect(existsSync(memory)).toBe(false);

  // The new name is left unsaved while the file changes. The role must then follow the file, and
  // the name must stay as typed.
  await field('Name').fill('Abacus');
  // Only the first match is replaced, so one role line becomes two lines. The added motto must
  // come through the later save as well.
  writeFileSync(agentPage('Ledger'), made.replace('role: Counts', 'role: Counts all\nmotto: Twice'));
  await expect.poll(() => field('Role').inputValue()).toBe('Counts all');
  expect(await field('Name').inputValue()).toBe('Abacus');
  await button('Save').click();
  await page.getByText("Saved to the agent's page.").waitFor();
  // A new name moves the page: the old file has to be gone, not left beside the new one.
  expect(existsSync(agentPage('Ledger'))).toBe(false);
  expect(readFileSync(agentPage('Abacus'), 'utf8')).toContain('role: Counts all\nmotto: Twice');

  await button('Delete this agent').click();
  await button('Move to trash').click();
  // The return to the team is awaited first, because the file is checked just once.
  await page.getByRole('tab', { name: 'Agents' }).waitFor();
  expect(existsSync(agentPage('Abacus'))).toBe(false);
});
