/*
 * Fills a running application with connectors from the catalogue, with custom ones and with one
 * from a pasted configuration, all through the engine except for one file written straight into
 * the workspace. The caller's `server` has to answer below "/mcp", because the connector that is
 * tested at the end points there.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { catalogEntry } from '../src/renderer/parts/connectors/catalog/connector-catalog.ts';
import { askEngine } from './ask-engine.ts';
import type { RunningApp } from './running-app.ts';

export const CONNECTOR_PROGRAM = fileURLToPath(new URL('stand-ins/connector-program.ts', import.meta.url));

/** Services and servers that somebody has added, each in another state. Answers the ids of two of them. */
export async function addSampleConnectors(
  { page, workspace }: Pick<RunningApp, 'page' | 'workspace'>,
  server: string,
): Promise<{ connected: string; begun: string }> {
  // `more` is spread last, so it replaces what the catalogue says: Notion gets the local address
  // and no sign-in. The id has to be in the catalogue.
  const add = async (id: string, more: object = {}): Promise<string> => {
    const { name, transport, url, auth, secrets } = catalogEntry(id)!;
    const catalog = { id, name, transport, url, auth, secrets, ...more };
    return (await askEngine(page, 'connector.create', { catalog })).ids[0]!;
  };
  const connected = await add('notion', { url: `${server}/mcp`, auth: 'none' });
  const begun = await add('slack');
  await askEngine(page, 'connector.create', { custom: { name: 'Warehouse', url: `${server}/mcp` } });
  // The header is in single quotes, so `${FAIR_KEY}` is sent as these very characters and not
  // filled in here.
  await askEngine(page, 'connector.create', {
    custom: { name: 'Fair bookings', url: 'https://designfair.example/mcp', headers: { Authorization: '${FAIR_KEY}' } },
    scope: 'personal',
  });
  const program = { command: 'node', args: [CONNECTOR_PROGRAM, 'good'] };
  await askEngine(page, 'connector.create', { pastedConfig: JSON.stringify({ servers: { 'Lamp bench': program } }) });
  writeFileSync(join(workspace, 'Team/Integrations/Old shop.md'), '---\nid: 7\n---\n');
  await askEngine(page, 'connector.test', { id: connected });
  return { connected, begun };
}
