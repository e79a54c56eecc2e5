/*
 * Connects an agent to tools in two ways, through a server that wants a sign-in and through a
 * program from a bundle, and then looks at a secret that the cloud account keeps. Connecting and
 * consent go through `corvelane` in the page, while connectors are created and tested through the
 * engine. What a tool answered is read from the model's last request. The final test searches the
 * files, the log and the prompts that the earlier tests produced, so it has to run after them.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Bridge } from '@corvelane/shared/bridge';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { answerQuestion } from './answer-question.ts';
import { askEngine } from './ask-engine.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';
import { startCloud, type StandInCloud } from './stand-ins/cloud/cloud.ts';
import { writeConnectorBundle } from './stand-ins/connector-bundle.ts';
import { type ConnectorServer, startConnectorServer } from './stand-ins/connector-server.ts';
import { type SignInServer, startSignInServer } from './stand-ins/sign-in-server.ts';

/**
 * Exists inside the page alone, so it is used just in functions handed to `page.evaluate`. Those
 * cannot see the test's variables, which is why ids and addresses are passed as arguments.
 */
declare const corvelane: Bridge;

/**
 * The bundle and the account both use this one value, so that the last test can search for it
 * everywhere.
 */
const KEY = 'sesame-open-1';
const ASSISTANT = 'agt_assistant';
const files = mkdtempSync(join(tmpdir(), 'corvelane-bundle-'));
let cloud: StandInCloud;
let signIn: SignInServer;
let server: ConnectorServer;
let app: ChatApp;
let page: Page;

beforeAll(async () => {
  [cloud, signIn, server] = await Promise.all([startCloud(), startSignInServer(), startConnectorServer()]);
  // The tool server learns of the sign-in server before the app opens, so no request can arrive
  // earlier than that.
  server.signIn = signIn;
  const { address, site, browser } = cloud;
  app = await openChatApp({ env: { CORVELANE_CLOUD_API: address, CORVELANE_CLOUD_SITE: site, ...browser.env } });
  page = app.page;
});
afterAll(async () => {
  await app?.close();
  await Promise.all([cloud?.close(), signIn?.close(), server?.close()]);
  rmSync(files, { recursive: true, force: true });
});

/** What the assistant hears from a tool that it calls. */
async function call(name: string): Promise<string> {
  // Two replies are queued: the first makes the model call the tool, the second ends the run. The
  // tool's answer travels to the model with the second request, so the text of the last request is
  // what the tool said.
  app.models.reply({ to: `call ${name}`, calls: [{ name, id: 'call_1', input: {} }] }, { text: 'Done.' });
  await askEngine(page, 'agent.run', { agentId: ASSISTANT, prompt: `call ${name}`, modelRef: 'openai:gpt-6-luna' });
  return app.models.asked.at(-1)!.lastText;
}

test('an agent uses a server after a sign-in in the browser, and after one click when that is over', async () => {
  const url = `${server.origin}/mcp`;
  const { ids } = await askEngine(page, 'connector.create', { custom: { name: 'Shed', url } });
  const id = ids[0]!;
  await askEngine(page, 'connector.update', { id, patch: { auth: 'oauth' } });
  const connect = () => page.evaluate(([id, url]) => corvelane.connectorConnect(id, url, 'oauth'), [id, url] as const);
  const state = () =>
    page.evaluate(
      async ([id, url]) => (await corvelane.connectorConnectionState([{ id, name: 'Shed', auth: 'oauth', url }]))[id],
      [id, url] as const,
    );

  expect(await askEngine(page, 'connector.test', { id })).toMatchObject({ ok: false, unauthorized: true });
  expect(await connect()).toEqual({ ok: true, storedIn: expect.any(String) });
  expect(await askEngine(page, 'connector.test', { id })).toMatchObject({ ok: true, toolCount: 2 });
  await askEngine(page, 'connector.update', { id, patch: { tools: [{ name: 'look', permission: 'allow' }] } });
  expect(await call('shed__look')).toContain('look for Bearer <sign-in>');

  signIn.expire();
  // Listens before the test call that brings the news, or the news could be missed. The promise is
  // put on `globalThis` and not returned, because `evaluate` would wait for it and the call that
  // resolves it would never be reached. Evaluating 'told' further down does that waiting.
  await page.evaluate(() => {
    Object.assign(globalThis, {
      told: new Promise((resolve) => corvelane.onConnectorConnectionChanged((id) => resolve(id))),
    });
  });
  expect(await askEngine(page, 'connector.test', { id })).toMatchObject({ ok: false, error: 'Shed needs a sign-in.' });
  expect(await page.evaluate('told')).toBe(id);
  expect(await state()).toEqual({ connected: false, expired: true });
  // Counted before connecting again: the same number afterwards shows that the expired sign-in was
  // renewed without a page opening in the browser.
  const pages = cloud.browser.visited.length;
  expect(await connect()).toMatchObject({ ok: true });
  expect([await state(), cloud.browser.visited.length]).toEqual([{ connected: true }, pages]);
  expect(await askEngine(page, 'connector.test', { id })).toMatchObject({ ok: true });
});

test('the program of a bundle starts when the person has allowed it, and an agent uses it', async () => {
  const path = writeConnectorBundle(files);
  // Installing takes two calls. The first, with null for the id, gives the bundle its id; the
  // second passes that id with the settings and returns the template from which the connector is
  // created.
  const { id } = await page.evaluate((path) => corvelane.connectorInstallBundle(null, path), path);
  const settings = { key: KEY };
  const { template, bundle, title } = await page.evaluate(
    ([id, path, settings]) => corvelane.connectorInstallBundle(id, path, settings),
    [id, path, settings] as const,
  );
  // A template may leave these out. The defaults make `connector.create` and the consent question
  // work with the same values.
  const { command, args = [], env = {}, secrets = [] } = template!;
  await page.evaluate(([id, key]) => corvelane.connectorSetSecret(id, 'key', key), [id, KEY] as const);
  await askEngine(page, 'connector.create', {
    bundle: { id, name: title, command, args, env, secrets, meta: bundle },
  });

  const consent = () =>
    page.evaluate(([id, command, args, env]) => corvelane.connectorConsent(id, command, args, env), [
      id,
      command,
      args,
      env,
    ] as const);
  const refused = 'You did not approve running Shed tools on this computer, so it cannot connect.';
  // `consent` settles once the question is answered, so both have to run together; awaiting it
  // first would wait forever.
  const [asked, no] = await Promise.all([answerQuestion(page, "Don't run"), consent()]);
  // In single quotes these are literal placeholders: the question shows `${HOME}` unfilled, and
  // the key by its name, not its value.
  expect(asked).toBe('node ${__dirname}/server/index.mts good ${HOME}/Shed\n\nEnvironment: KEY');
  expect([no, await askEngine(page, 'connector.test', { id })]).toEqual([
    { granted: false },
    { ok: false, error: refused },
  ]);
  const [, yes] = await Promise.all([answerQuestion(page, 'Run'), consent()]);
  // The second `consent()` has nobody answering beside it, so it can return only because the
  // approval is remembered. The earlier refusal was not final: the question came again.
  expect([yes, await consent()]).toEqual([{ granted: true }, { granted: true }]);
  expect(await askEngine(page, 'connector.test', { id })).toMatchObject({ ok: true });
  // The program did get a filled-in path ending in /Shed, but its key comes back as the literal
  // text `${key}`.
  expect(await call('shed_tools__look')).toMatch(/"args":\["good",".*\/Shed"\],"key":"\$\{key\}"/);
});

test('what the account keeps is there while somebody is signed in to it', async () => {
  const kept = await fetch(`${cloud.address}/api/settings/connectors/cnx_till`, {
    method: 'PUT',
    headers: { cookie: cloud.mara.cookie, 'content-type': 'application/json' },
    body: JSON.stringify({ version: 1, entries: { KEY } }),
  });
  expect(kept.status).toBe(200);
  const state = () =>
    page.evaluate(async () => {
      // `secrets` lists the names to look for and `secretsSet` the ones found: none while signed
      // out, KEY while signed in, none again afterwards.
      const till = { id: 'cnx_till', name: 'Till', auth: 'api-key' as const, secrets: ['KEY'] };
      return (await corvelane.connectorConnectionState([till]))['cnx_till'];
    });
  expect(await state()).toEqual({ connected: false, secretsSet: [] });
  await page.evaluate(() => corvelane.account.signIn());
  await expect.poll(state).toEqual({ connected: true, secretsSet: ['KEY'] });
  await page.evaluate(() => corvelane.account.signOut());
  await expect.poll(state).toEqual({ connected: false, secretsSet: [] });
});

test('no secret stands in a file, a log, a prompt or an answer', async () => {
  const folder = dirname(app.workspace);
  const places = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => join(folder, name));
  // The app is still running, so a file may vanish between the listing and the look at it; it is
  // then skipped, as folders are. Reading as latin1 turns each byte into one character, so a plain
  // ASCII secret is found in binary files too.
  const texts = places.flatMap((place) =>
    statSync(place, { throwIfNoEntry: false })?.isFile() ? [readFileSync(place, 'latin1')] : [],
  );
  const all = [...texts, app.log(), JSON.stringify(app.models.asked)].join('\n');
  // Empty tokens are dropped, because every text includes the empty string. Comparing a boolean
  // keeps a failure from printing the whole searched text.
  for (const secret of [KEY, 'refresh_', ...[...signIn.tokens].filter(Boolean)])
    expect(all.includes(secret)).toBe(false);
});
