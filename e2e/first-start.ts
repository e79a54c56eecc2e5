/*
 * Prepares a device without any earlier use of the application, and walks through the setup
 * screens for whoever needs them. A device is a temporary folder with a home and user data, a
 * scripted model server, and an environment that each start hands to openApp. The walk is a
 * generator: it yields once a screen has come and goes on when the next name is asked for, so the
 * caller can look at the screen undisturbed in between.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { openApp, type RunningApp } from './running-app.ts';
import { type ModelServer, type Reply, startModelServer } from './stand-ins/model-server.ts';

/** A device on which nobody has started the application yet, with a scripted model behind OpenAI's address. */
export interface NewDevice {
  readonly home: string;
  readonly models: ModelServer;
  /**
   * Can be called again after the earlier application was closed, and then finds the same home and
   * user data.
   */
  start(env?: NodeJS.ProcessEnv): Promise<RunningApp>;
  close(): Promise<void>;
}

export async function newDevice(replies: readonly Reply[] = [], more: NodeJS.ProcessEnv = {}): Promise<NewDevice> {
  // Started first, because its address has to be in provider-urls.json before the application
  // runs.
  const models = await startModelServer({ replies });
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-new-'));
  const home = join(folder, 'home');
  for (const name of ['home', 'user-data']) mkdirSync(join(folder, name));
  writeFileSync(join(folder, 'user-data/provider-urls.json'), JSON.stringify({ openai: models.baseUrl }));
  const env = { HOME: home, USER: 'mara', ANTHROPIC_API_KEY: '', OPENAI_API_KEY: '', ...more };
  let app: RunningApp | undefined;
  return {
    home,
    models,
    // Later values win: those of this start over those given to newDevice, and these over the
    // defaults. Just the latest application is remembered for close, so an earlier one is the
    // caller's to close.
    start: async (more) => (app = await openApp({ folder, firstStart: true, env: { ...env, ...more } })),
    // The application goes before the model server it talks to and the folder it writes in.
    // Removing is tried again a few times if files are still busy.
    close: async () => {
      await app?.close();
      await models.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/**
 * The name must match in full, so that "Next" does not also find a button with a longer name.
 */
export const press = (page: Page, name: string): Promise<void> =>
  page.getByRole('button', { name, exact: true }).click();
export const heading = (page: Page, name: string): Promise<void> =>
  page.getByRole('heading', { name, exact: true }).waitFor();

/**
 * Goes through the first start, and stops at each screen with its name. With more, also past the notes that the folder
 * holds, and the templates of the cloud.
 */
export async function* throughFirstStart(page: Page, withMore = false): AsyncGenerator<string> {
  await heading(page, 'Welcome to Corvelane');
  yield 'welcome';
  await press(page, 'Get started');
  await heading(page, 'Where should your files live?');
  yield 'folder';
  await press(page, 'Use this folder');
  // Needs a folder that already holds notes, since otherwise this text does not come and the wait
  // times out.
  if (withMore) {
    await page.getByText('This folder holds').waitFor();
    yield 'folder-notes';
    await press(page, 'Not now');
  }
  await heading(page, 'What should we call you?');
  yield 'profile';
  const tour = { data: 'One folder for everything you know', agents: 'Your AI team', tasks: 'Hand over work' };
  // The order of the keys is the order of the screens. The names come out as tour-data,
  // tour-agents and tour-tasks.
  for (const [name, title] of Object.entries(tour)) {
    await press(page, 'Next');
    await heading(page, title);
    yield `tour-${name}`;
  }
  await press(page, 'Next');
  await heading(page, 'How would you like to start?');
  yield 'start';
  // Ends on the same screen where it began, so the steps after it are the same with and without
  // it.
  if (withMore) yield* throughTemplates(page);
  await page.locator('[data-start=notes]').click();
  await heading(page, 'Which notes should we bring in?');
  yield 'import';
  await press(page, 'Skip for now');
  await heading(page, 'Create a free account');
  yield 'account';
  await press(page, 'Skip for now');
  await heading(page, 'Which AI should your agents use?');
  await page.getByRole('tab', { name: 'Your own key' }).click();
  yield 'ai';
}

async function* throughTemplates(page: Page): AsyncGenerator<string> {
  await page.locator('[data-start=template]').click();
  await page.locator('[data-template=supplier-watch]').first().click();
  yield 'templates';
  await press(page, 'Next');
  await heading(page, 'Supplier watch');
  yield 'template-asks';
  await press(page, 'Next');
  await page.getByText('Nothing is ever replaced.').waitFor();
  yield 'template-plan';
  // Undoes the three steps forward: from the plan to the questions, to the choice of templates,
  // and to the start screen.
  for (let back = 0; back < 3; back += 1) await press(page, 'Back');
}
