import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ChatApp, openChatApp } from './chat-app.ts';
import { giveSampleTeam } from './sample-team.ts';

// The team as a person leads it: who is in it, who joins, and who works by themselves.

let app: ChatApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  app = await openChatApp();
  page = app.page;
  page.setDefaultTimeout(15_000);
  page.on('pageerror', (error) => problems.push(error.message));
  giveSampleTeam(app);
});
afterAll(async () => {
  await app?.close();
  expect(problems).toEqual([]);
});

const button = (name: string): Locator => page.getByRole('button', { name, exact: true });
const card = (name: string): Locator => page.getByRole('listitem').filter({ has: button(name) });

test('an agent joins from the library, and routines rest and go on', async () => {
  await button('Team').click();
  await card('Margin').getByText('Inactive').waitFor();
  await page.getByRole('searchbox').fill('morning');
  await page.getByText('No agents yet. Add one from the library.').waitFor();
  await button('Morning brief').click();
  await button('Add agent').click();
  await card('Morning brief').getByText('Proposes for review').waitFor();
  const added = readFileSync(join(app.workspace, 'Team/Agents/Morning brief.md'), 'utf8');
  expect(added).toContain('library: morning-brief');
  expect(existsSync(join(app.workspace, 'Data/News'))).toBe(true);

  await page.getByRole('tab', { name: 'Routines' }).click();
  const routine = page.getByRole('article', { name: 'Morning brief' });
  await routine.getByRole('switch', { name: 'Pause Morning brief routine' }).click();
  await routine.getByText('Paused').waitFor();
  await button('Resume all').click();
  await routine.getByText(/^next /).waitFor();
  await page.getByRole('article', { name: 'Margin' }).getByText('Inactive').waitFor();
  await button('Pause all').click();
  await button('Resume all').waitFor();
});
