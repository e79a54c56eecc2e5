import type { SpendWindow } from '@corvelane/protocol';
import type { WorkspaceUsage } from '@corvelane/protocol/model/cloud/ai-usage';
import type { Bridge } from '@corvelane/shared/bridge';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { barriers } from './barriers.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';
import { sampleUsage } from './sample-usage.ts';
import { startCloud, type StandInCloud } from './stand-ins/cloud/cloud.ts';

// What a month of work used, here and in the cloud. Each test goes on where the one before it ended.

declare const corvelane: Pick<Bridge, 'account'>;

/**
 * One pattern both for planting answers and for counting requests, so the two cannot drift apart.
 */
const CHARGES = 'GET /api/workspaces/*/usage';
let cloud: StandInCloud;
let app: ChatApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  cloud = await startCloud();
  const env = { ...cloud.browser.env, CORVELANE_CLOUD_API: cloud.address, CORVELANE_CLOUD_SITE: cloud.site };
  app = await openChatApp({ threads: sampleUsage(), env });
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  await app?.close();
  await cloud?.close();
});
afterEach(() => expect(problems.splice(0)).toEqual([]));

const usage = (): Locator => page.locator('cvl-usage');
const period = (name: string): Locator => usage().getByRole('radio', { name, exact: true });

/**
 * The total and the single agent get the same sum, so `charged(90)` reads as "$90.00 over 2 runs."
 * and has a row for Scout.
 */
function charged(costUsd: number): WorkspaceUsage {
  const tokens = { input: 3000, output: 500, cacheRead: 0, cacheWrite: 0 };
  const spent = { costUsd, ownKeyCostUsd: 0, tokens, runs: 2 };
  const now = new Date().toISOString();
  return { from: now, to: now, total: spent, agents: [{ ...spent, agentId: 'agt_scout' }], runs: [] };
}

test('a chart is read by the keyboard and without its colours', async () => {
  await page.evaluate(() => (location.hash = '#/settings'));
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Usage' }).click();
  const chart = usage().getByRole('slider', { name: 'Cost of each day, by agent' });
  await chart.focus();
  // Home and one step right give a known day, wherever the slider stood when it got the focus.
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowRight');
  expect(await chart.getAttribute('aria-valuetext')).toMatch(/^\w{3} \d+\. Scout: \$\d\.\d\d, Quill: .*, Tally: /);
  // The names are written in the drawing itself, so the lines can be told apart without colour.
  const ends = await chart.locator('svg .name').allTextContents();
  expect(ends.map((name) => name.trim())).toEqual(['Scout', 'Quill', 'Tally']);
  expect(await barriers(page, 'cvl-usage')).toEqual([]);
});

test('a folder that follows the cloud is told what was charged there', async () => {
  const { id: workspaceId } = await cloud.workspace();
  await page.evaluate(() => corvelane.account.signIn());
  const isSignedIn = (): Promise<boolean> => page.evaluate(async () => (await corvelane.account.state()).user !== null);
  await expect.poll(isSignedIn).toBe(true);
  // The engine hears of it a moment after the window.
  await vi.waitFor(() => askEngine(page, 'cloud.connect', { workspaceId, name: 'Studio' }), 20_000);
  await period('7d').check();
  await usage().getByRole('tab', { name: 'Corvelane AI' }).click();
  await usage().getByText('Nothing charged yet.').waitFor();
  await period('30d').check();
  await usage().getByText('Nothing charged yet.').waitFor();
});

test('quick clicks end with the figures of the last', async () => {
  // Earlier tests have asked already, so the count is compared with this start and not with zero.
  const before = cloud.asked(CHARGES).length;
  // The cloud answers for the first period after all the others.
  let answerFirst = (): void => {};
  // A promise runs its executor at once, so `answerFirst` is the real resolver before the next
  // line.
  const held = new Promise<void>((resolve) => (answerFirst = resolve));
  cloud.trouble(CHARGES, { answer: charged(7), wait: () => held });
  cloud.trouble(CHARGES, { answer: charged(90) });
  await period('7d').check();
  // The 7d request must have arrived before 90d is chosen; otherwise the 90d request could take
  // the held $7 answer.
  await expect.poll(() => cloud.asked(CHARGES).length).toBe(before + 1);
  await period('90d').check();
  await usage().getByRole('tab', { name: 'Corvelane AI' }).click();
  await usage().getByText('$90.00 over 2 runs.').waitFor();
  // Let go once $90.00 is on the page, so the answer to the older question arrives last.
  answerFirst();
  const shown = async (window: SpendWindow): Promise<void> => {
    // The run count comes from the engine and not from the cloud, so this checks the app's own
    // figures for the same period.
    const { runCount } = await askEngine(page, 'spend.summary', { window });
    await usage().getByText(`${runCount} runs ·`).waitFor();
  };
  await shown('90d');
  expect(await usage().getByText('$7.00').count()).toBe(0);
  await usage().getByRole('cell', { name: 'Scout' }).waitFor();
});

test('a person without access to the workspace is told so', async () => {
  cloud.trouble(CHARGES, { code: 'permission_denied' });
  // The test before left 90d chosen, so this is a real change; `check()` does nothing to a radio
  // that is already checked.
  await period('30d').check();
  await usage().getByText('This account has no access to this workspace.').waitFor();
});
