/*
 * Drives installing, signing in to and using agent programs through the page of a new device,
 * against a package registry that runs beside the test. The two tests share one device and must
 * run in order: the second expects Grok Build to be installed and signed in, as the first leaves
 * it. Once a program has been downloaded, its folder goes to `placeProgram`, and `play` on the
 * result scripts what the program does next. Uncaught errors in the page gather in `problems`,
 * which has to be empty at the end.
 */
import { dirname, join } from 'node:path';
import { globSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { newDevice, type NewDevice, press, throughFirstStart } from './first-start.ts';
import { placeProgram, type StandInProgram } from './stand-ins/agent-program/index.ts';
import { type PackageRegistry, startPackageRegistry } from './stand-ins/package-registry.ts';

// A person runs agents on the subscription that they pay for already.

let device: NewDevice;
let registry: PackageRegistry;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  registry = await startPackageRegistry();
  await registry.publish('grok-build', { version: '1.0.13' });
  await registry.publish('codex', { version: '0.150.0' });
  // The registry has to run before the device starts, because its origin is handed over in the
  // environment.
  device = await newDevice([], { CORVELANE_PACKAGE_REGISTRY: registry.origin });
  ({ page } = await device.start());
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  // When the setup failed halfway, either of the two may still be undefined, and the other must be
  // closed all the same. The check for errors comes last so that it can't keep them from closing.
  await device?.close();
  await registry?.close();
  expect(problems).toEqual([]);
});

const card = (name: string): Locator => page.getByRole('article', { name, exact: true });
/**
 * A string has to match the whole name, so "Sign in" doesn't also find "Sign in with a code". A
 * pattern brings its own anchors.
 */
const button = (within: Locator, name: string | RegExp): Locator =>
  within.getByRole('button', { name, exact: typeof name === 'string' });
/** What was downloaded, to tell it what to do. */
function downloaded(name: 'codex' | 'grok-build', command: string): Promise<StandInProgram> {
  const [file = ''] = globSync(join(dirname(device.home), 'user-data/external-agents', name, '*/package/**', command));
  return placeProgram(name, dirname(file));
}

test('a program is installed and signed in to at the first start', async () => {
  for await (const step of throughFirstStart(page)) if (step === 'ai') break;
  await page.getByRole('tab', { name: 'Claude, ChatGPT or SuperGrok plan' }).click();
  const grok = card('Grok Build');

  // Set before the click, so that the download lasts long enough to show progress and to be
  // cancelled midway. The pattern with `[1-9]` waits for a figure that is no longer zero.
  registry.trouble = 'slow';
  await button(grok, /^Install/).click();
  await button(grok, /^Installing… [1-9]/).waitFor();
  await button(grok, 'Cancel').click();
  await button(grok, /^Install · \d+ MB download/).waitFor();
  registry.trouble = 'wrong digest';
  await button(grok, /^Install/).click();
  await grok.getByText('The download did not match what Corvelane expected').waitFor();
  registry.trouble = null;
  await button(grok, /^Install/).click();

  await button(grok, 'Sign in').click();
  await grok.getByRole('link', { name: 'https://vendor.example/sign-in' }).waitFor();
  await button(grok, 'Cancel').click();
  // The locator matches nothing while the button is disabled, so the second sign-in waits until
  // the cancelled one has let go of it.
  await button(grok, 'Sign in').and(page.locator(':enabled')).click();
  await grok.getByText('paste the code').waitFor();
  await grok.getByLabel('Reply to the sign-in').fill('1234');
  await page.keyboard.press('Enter');
  await grok.getByText('Found 2 models.').waitFor();
  await grok.getByText('Signed in', { exact: true }).waitFor();
  await page.getByRole('tab', { name: 'SuperGrok plan' }).getByRole('img', { name: 'Ready' }).waitFor();
  const program = await downloaded('grok-build', 'grok');
  // The answer has to be scripted before the message is sent below.
  program.play({ turns: [{ does: [{ say: 'Good evening, Mara.' }] }] });
  await press(page, 'Open my workspace');
  await page.locator('cvl-home').getByRole('textbox').fill('Hello');
  await page.keyboard.press('Enter');
  await page.locator('cvl-reply').getByText('Good evening, Mara.').waitFor();
});

test('the settings test it, and tell what a plan has left', async () => {
  await page.evaluate(() => (location.hash = '#/settings'));
  const sections = page.getByRole('navigation', { name: 'Settings' });
  await button(sections, 'AI providers').click();
  const grok = card('Grok Build');
  await downloaded('grok-build', 'grok');
  await button(grok, 'Test').click();
  await grok.getByText('Answered: ok').waitFor();

  const codex = card('Codex');
  await button(codex, /^Install/).click();
  await button(codex, 'Sign in with a code').waitFor();
  const program = await downloaded('codex', 'codex');
  // This sign-in is still running after the page is reloaded, so the next click on "Sign in" meets
  // it and gets the refusal.
  program.play({ signIn: 'never ends' });
  await button(codex, 'Sign in').click();
  await codex.getByText('Waiting for your browser…').waitFor();
  await page.reload();
  await button(sections, 'AI providers').click();
  await button(codex, 'Sign in').click();
  await codex.getByText('A sign-in is already running for this agent.').waitFor();
  await button(codex, 'Cancel').click();
  // `waitFor` alone is content with a visible button, even a disabled one; `:enabled` makes it
  // wait for the end of the cancelling.
  await button(codex, 'Sign in').and(page.locator(':enabled')).waitFor();

  // `resetsAt` is in seconds, hence the division by 1000; 7,200 seconds put it two hours ahead.
  const window = { usedPercent: 42, windowDurationMins: 300, resetsAt: Date.now() / 1000 + 7_200 };
  program.play({ signIn: 'at once', rateLimits: { rateLimits: { primary: window, planType: 'plus' } } });
  await button(codex, 'Sign in with a code').click();
  await codex.getByText('Signed in', { exact: true }).waitFor();
  await button(sections, 'Usage').click();
  // Some of the two hours passes before the text is read, so "1h 59m" down to "1h 50m" counts as
  // well as "2h".
  await card('Codex')
    .getByText(/^42% used · resets in (1h 5\dm|2h)$/)
    .waitFor();
  await card('Grok Build').getByText('Grok Build does not report plan limits.').waitFor();

  await button(sections, 'AI providers').click();
  await button(grok, 'Remove').click();
  await button(page.getByRole('dialog'), 'Remove').click();
  await grok.getByText('Not installed').waitFor();
});
