import { expect, test } from 'vitest';
import type { CatalogEntry } from './catalog-entry.ts';
import { CONNECTOR_CATEGORIES } from './catalog-entry.ts';
import {
  builtInConnectorNameProblem,
  catalogEntry,
  catalogSetupSteps,
  CONNECTOR_CATALOG,
} from './connector-catalog.ts';
import { MS365_ENABLED_TOOLS } from './microsoft-365.ts';

const REDIRECT = 'http://127.0.0.1:43110/callback';
const entry = (id: string): CatalogEntry => catalogEntry(id)!;
const steps = (id: string, redirectUrl = REDIRECT) => catalogSetupSteps(entry(id), redirectUrl);
const howMany = (of: (entry: CatalogEntry) => string) =>
  Object.fromEntries(Object.entries(Object.groupBy(CONNECTOR_CATALOG, of)).map(([key, all]) => [key, all!.length]));

test('the services, by category and by how they connect', () => {
  expect(howMany(({ category }) => category)).toEqual({
    'Docs & files': 11,
    Communication: 11,
    'Project & tasks': 8,
    'CRM & sales': 8,
    'Marketing & social': 13,
    'Finance & HR': 7,
    'Data & analytics': 9,
    'Dev tools': 6,
    Automation: 2,
  });
  expect(CONNECTOR_CATEGORIES).toHaveLength(9);
  expect(howMany(({ status, auth, transport }) => (status === 'soon' ? status : `${auth} ${transport}`))).toEqual({
    'oauth http': 35,
    'oauth sse': 1,
    'own-app http': 10,
    'api-key http': 6,
    'api-key sse': 1,
    'api-key stdio': 3,
    soon: 19,
  });
  for (const key of ['id', 'name'] as const)
    expect(new Set(CONNECTOR_CATALOG.map((each) => each[key].toLowerCase())).size).toBe(75);
});

test.each(CONNECTOR_CATALOG)('$name holds no secret, and all that it needs', (service) => {
  const { url, headers = {}, env = {}, command, transport, secrets = [], setup, status, blurb } = service;
  const values = [url ?? '', ...Object.values(headers), ...Object.values(env)];
  const named = values.flatMap((value) => [...value.matchAll(/\$\{(\w+)\}/g)].map(([, name]) => name!));
  expect(new Set(named)).toEqual(new Set(secrets));
  for (const value of [...Object.values(headers), ...Object.values(env)])
    expect(value).toMatch(/^(Bearer )?\$\{\w+\}$/);
  if (status === 'ready') expect(transport === 'stdio' ? command : url).toBeTruthy();
  expect(typeof setup === 'function' || setup.length > 0).toBe(status === 'ready');
  expect(blurb.split(' ').length).toBeLessThanOrEqual(7);
  for (const { href, action } of catalogSetupSteps(service, REDIRECT))
    for (const link of [href, action?.href]) if (link) expect(new URL(link).protocol).toBe('https:');
});

test.each([
  ['  SLACK ', 'Slack'],
  ['figma', 'Figma'],
  ['jira & confluence', 'Jira & Confluence'],
  ['slack-2', null],
  ['Git Hub', null],
  ['google-drive', null],
  ['  ', null],
])('a server named %j', (name, taken) => {
  const sentence = `"${taken}" is a built-in connector. Set it up from the Connectors tab, or pick another name.`;
  expect(builtInConnectorNameProblem(name)).toBe(taken && sentence);
});

test('only services with an app of the person ask for the address to come back to', () => {
  for (const service of CONNECTOR_CATALOG) {
    const [here, there] = [REDIRECT, 'https://there.example/callback'].map((url) =>
      JSON.stringify(catalogSetupSteps(service, url)),
    );
    expect(here !== there, service.name).toBe(service.auth === 'own-app' && service.status === 'ready');
  }
  for (const id of ['google-drive', 'bigquery', 'hubspot'])
    expect(steps(id).find(({ copy }) => copy === REDIRECT)?.body, id).toMatch(new RegExp(`${REDIRECT}$`));
  for (const id of ['box', 'zoom']) expect(steps(id).find(({ copy }) => copy === REDIRECT)?.body, id).toMatch(/:$/);
});

test('Slack gets its app from one manifest, pasted or in the link', () => {
  const { action, fallback } = steps('slack')[0]!;
  const manifest = JSON.parse(fallback!.copy) as {
    oauth_config: { redirect_urls: string[]; scopes: { user: string[] } };
  };
  expect(fallback!.copy).toBe(JSON.stringify(manifest, null, 2));
  expect(new URL(action!.href).searchParams.get('manifest_json')).toBe(JSON.stringify(manifest));
  expect(manifest.oauth_config.redirect_urls).toEqual([REDIRECT]);
  expect(manifest.oauth_config.scopes.user).toHaveLength(25);
});

test('Google tiles share one guide', () => {
  const drive = steps('google-drive');
  for (const id of ['gmail', 'google-calendar', 'google-docs', 'google-sheets']) expect(steps(id)).toEqual(drive);
  expect(drive.map(({ copy }) => copy?.split('\n').length)).toEqual([
    undefined,
    undefined,
    undefined,
    11,
    1,
    undefined,
  ]);
  expect(drive.map(({ href }) => href !== undefined)).toEqual([true, true, true, true, true, false]);
  expect(new URL(drive[1]!.href!).searchParams.get('apiid')!.split(',')).toHaveLength(10);
});

test('Microsoft 365 offers the tools for mail, calendar, Teams and files', () => {
  const offered = new RegExp(MS365_ENABLED_TOOLS);
  expect(
    ['send-mail', 'parse-teams-url', 'delete-mail-message', 'xsend-mail'].map((name) => offered.test(name)),
  ).toEqual([true, true, false, false]);
  expect(MS365_ENABLED_TOOLS.split('|')).toHaveLength(59);
});
