import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closesPage } from '@corvelane/desktop/test/closes-page';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { answerQuestion } from './answer-question.ts';
import { barriers } from './barriers.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';
import { CONNECTOR_PROGRAM } from './sample-connectors.ts';
import { startCloud, type StandInCloud } from './stand-ins/cloud/cloud.ts';
import { writeConnectorBundle } from './stand-ins/connector-bundle.ts';
import { type ConnectorServer, startConnectorServer } from './stand-ins/connector-server.ts';
import { type SignInServer, startSignInServer } from './stand-ins/sign-in-server.ts';

// A person connects services, and sees what agents may do with them.

const files = mkdtempSync(join(tmpdir(), 'corvelane-bundle-'));
const problems: string[] = [];
let cloud: StandInCloud;
let signIn: SignInServer;
let server: ConnectorServer;
let app: ChatApp;
let page: Page;

beforeAll(async () => {
  [cloud, signIn, server] = await Promise.all([startCloud(), startSignInServer(), startConnectorServer()]);
  server.signIn = signIn;
  const { address, site, browser } = cloud;
  app = await openChatApp({ env: { CORVELANE_CLOUD_API: address, CORVELANE_CLOUD_SITE: site, ...browser.env } });
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
  await page.evaluate(() => (location.hash = '#/integrations'));
});
afterAll(async () => {
  // A start that failed halfway leaves some of these unset, hence the `?.`. The check on
  // `problems` stands last so that a failure there cannot keep anything open.
  await app?.close();
  await Promise.all([cloud?.close(), signIn?.close(), server?.close()]);
  rmSync(files, { recursive: true, force: true });
  expect(problems).toEqual([]);
});

/**
 * A click fails when two buttons fit. `within` tells apart a button on the page and one of the
 * same name in a dialog, as with Delete server.
 */
const press = (name: string, within: Page | Locator = page): Promise<void> =>
  within.getByRole('button', { name, exact: true }).click();
const tab = (name: string): Promise<void> => page.getByRole('tab', { name }).click();
const panel = (name: string): Locator => page.getByRole('region', { name, exact: true });
const connectorPage = (name: string): string =>
  readFileSync(join(app.workspace, `Team/Integrations/${name}.md`), 'utf8');

/**
 * `fill` runs after the way is chosen and has to leave a form that can be sent. The wait for the
 * dialog to go keeps later clicks from landing on it.
 */
async function addServer(way: string, fill: (dialog: Locator) => Promise<void>): Promise<void> {
  await tab('MCP servers');
  await press('Add custom server');
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('tab', { name: way }).click();
  await fill(dialog);
  await press('Add server', dialog);
  await dialog.waitFor({ state: 'detached' });
}

test('a service of the catalogue is found, added once, and says how to connect it', async () => {
  const search = page.getByRole('textbox', { name: 'Search integrations' });
  await page.getByRole('button', { name: 'Notion' }).waitFor();
  // `count` does not wait, so one tile is awaited first. The number is that of the whole
  // catalogue, before any search, and changes with it.
  expect(await page.locator('cvl-connector-tile').count()).toBe(75);
  expect(await barriers(page, 'cvl-integrations')).toEqual([]);
  await search.fill('lanterns');
  await page.getByText('Nothing matches “lanterns”. Clear the search to see every integration.').waitFor();
  await search.fill(' SLACK ');
  await press('Slack');
  await page.getByText('Create the app from a manifest').waitFor();
  expect(await barriers(page, 'cvl-connector-page')).toEqual([]);
  await page.getByLabel('Client ID').fill('1');
  await press('Back to Integrations');
  // If the first visit had added a second Slack, this press would find two buttons and fail.
  await press('Slack');
  await page.getByRole('heading', { name: 'Slack' }).waitFor();
  await press('Back to Integrations');
});

test('a program of 300 tools runs once it is allowed, and each tool does what the person settles', async () => {
  const program = JSON.stringify({ command: 'node', args: [CONNECTOR_PROGRAM, 'many'] });
  // Not strict JSON: it starts with a comment, lacks the outer braces and has a comma after the
  // last entry, and the form must take it all the same.
  await addServer('Paste a config', (dialog) =>
    dialog.getByLabel('MCP server config').fill(`// from its instructions\n"mcpServers": { "Shed": ${program}, },`),
  );
  const row = page.getByRole('button', { name: 'Shed' });
  await row.getByText('Not connected').waitFor();
  await row.click();

  // The question comes up while the test of the connection is under way, so the answer has to be
  // waiting as the button is pressed.
  const [asked] = await Promise.all([answerQuestion(page, "Don't run"), press('Test connection')]);
  expect(asked).toContain(`node ${CONNECTOR_PROGRAM} many`);
  await page.getByText('Shed has not been approved to run on this computer.').waitFor();
  await panel('Connect').getByText('Not connected').waitFor();
  await Promise.all([answerQuestion(page, 'Run'), press('Test connection')]);
  await page.getByText('Connected. 300 tools, 0 of them read-only.').waitFor();
  // Without `exact`, Connected would match Not connected too, since text is sought as a part and
  // without regard to capitals.
  await panel('Connect').getByText('Connected', { exact: true }).waitFor();

  const choose = (group: string, choice: string): Promise<void> => page.getByLabel(group).getByText(choice).click();
  await choose('tool-7 access', 'Read-only');
  await choose('tool-7 access', 'Read & write');
  await choose('tool-7 permission', 'Blocked');
  await choose('tool-299 permission', 'Always allow');
  await page.getByLabel('tool-299 always loaded').check();
  // The file is written some time after the clicks. `tool-8` right after the permission of
  // `tool-7` shows that going back to Read & write left no access entry.
  await expect
    .poll(() => connectorPage('Shed'))
    .toMatch(
      /name: tool-7\n +permission: block\n +- name: tool-8\n[^]*name: tool-299\n +permission: allow\n +alwaysLoaded: true\n/,
    );
  expect(await page.getByLabel('tool-7 always loaded').isDisabled()).toBe(true);

  // The page is left before Save is pressed, so the note has to outlast that.
  await page.getByLabel('Notes for agents').fill('Mind the paint.');
  await press('Back to Integrations');
  await tab('MCP servers');
  await row.click();
  await press('Save');
  await page.getByText('Saved.').waitFor();
  expect(connectorPage('Shed')).toMatch(/Mind the paint\.\n$/);
  await press('Back to Integrations');
});

test('a server that wants a sign-in gets one in the browser, and is never called connected without', async () => {
  await addServer('URL', async (dialog) => {
    await dialog.getByLabel('Name').fill('Stock');
    await dialog.getByRole('textbox', { name: 'URL' }).fill(`${server.origin.replace('http://', '')}/mcp`);
  });
  const row = page.getByRole('button', { name: 'Stock' });
  await row.getByText('Not connected').waitFor();
  await row.click();
  await press('Sign in with Stock');
  await page.getByText('Connected. 2 tools, 0 of them read-only.').waitFor();

  signIn.expire();
  // With the refresh refused the app cannot renew the expired sign-in by itself, and with
  // authorize refused the first try in the browser fails as well.
  signIn.refuses.add('refresh').add('authorize');
  await press('Test connection');
  await panel('Connect').getByText('Needs reconnecting. The sign-in expired.').waitFor();
  await press('Connect with Stock');
  await page.getByText('The sign-in was not completed. Click Connect to try again.').waitFor();
  signIn.refuses.clear();
  await press('Connect with Stock');
  await panel('Connect').getByText('Connected', { exact: true }).waitFor();
  await press('Disconnect');
  await panel('Connect').getByText('Not connected').waitFor();

  await press('Delete server');
  await press('Delete server', page.getByRole('dialog'));
  await page.getByText('Stock deleted.').waitFor();
  await tab('MCP servers');
  // Waiting for Shed proves the list is drawn; an empty page would also count zero rows for Stock.
  await page.getByRole('button', { name: 'Shed' }).waitFor();
  await expect.poll(() => row.count()).toBe(0);
});

test('a bundle asks for its settings, and for leave to run', async () => {
  writeConnectorBundle(files);
  let allowed: Promise<string> | undefined;
  await addServer('Install a bundle', async (dialog) => {
    // The picker opens as a page of its own, and the wait for it has to begin before the click.
    const [picker] = await Promise.all([page.context().waitForEvent('page'), press('Choose file', dialog)]);
    await picker.getByRole('textbox', { name: 'Folder' }).fill(files);
    await picker.keyboard.press('Enter');
    await picker.getByRole('option', { name: 'shed-tools.mcpb' }).click();
    await closesPage(picker, picker.getByRole('button', { name: 'Open' }).click());
    await dialog.getByText('This bundle is not signed by its publisher.').waitFor();
    expect(await dialog.getByRole('button', { name: 'Add server' }).isDisabled()).toBe(true);
    await dialog.getByLabel('Key *').fill('sesame');
    expect(await barriers(page, 'cvl-dialog-frame')).toEqual([]);
    // Not awaited here: the question comes after Add server, which `addServer` presses once this
    // callback has returned. Awaiting it would hold up the very press that brings it.
    allowed = answerQuestion(page, 'Run');
  });
  await allowed;
  const row = page.getByRole('button', { name: 'Shed tools' });
  await row.getByText('Connected', { exact: true }).waitFor();
  expect(connectorPage('Shed tools')).not.toContain('sesame');
});
