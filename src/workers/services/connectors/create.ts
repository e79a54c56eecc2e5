/*
 * Turns a bundle, a catalog entry, a custom URL and a pasted config, alone or together, into
 * connector pages. One writer serves the whole call: it gives each page a free name and answers
 * its id. Sources are worked through in turn, so pages written before a failure stay. Pasted
 * servers differ: each fails for itself and is named in the answer, and their secret values travel
 * back under the new ids while the pages hold placeholders.
 */
import { loadConnectors } from '@corvelane/agents/connectors/definitions/load';
import {
  connectorPathFor,
  renderConnectorMarkdown,
  type NewConnector,
} from '@corvelane/agents/connectors/definitions/pages';
import { safeFileName, uniqueFileName, type EngineHandlers } from '@corvelane/protocol';
import { newConnectorId } from '@corvelane/protocol/model/connectors/connectors';
import { CONNECTOR_ACTOR, type ConnectorServices } from './connector-services.ts';
import {
  extractPastedSecrets,
  headerSecretName,
  pastedServers,
  SINGLE_PLACEHOLDER,
  type PastedServer,
} from './pasted-config.ts';

type Sources = Parameters<EngineHandlers['connector.create']>[0];
type Created = Awaited<ReturnType<EngineHandlers['connector.create']>>;
type Write = (name: string, connector: Omit<NewConnector, 'id'> & { id?: string }) => Promise<string>;

const NO_SOURCE = 'connector.create needs a catalog entry, a custom URL, a pasted config, or a bundle.';

/** Makes pages from whatever is given. Secrets found on the way go back to the caller, who has the shell keep them. */
export async function createConnectors(services: ConnectorServices, sources: Sources): Promise<Created> {
  const { bundle, catalog, custom, pastedConfig } = sources;
  if (!bundle && !catalog && !custom && pastedConfig === undefined) throw new Error(NO_SOURCE);
  // Parsed before anything is written, so text that is not a config fails without leaving pages
  // behind.
  const pasted = pastedConfig === undefined ? null : pastedServers(pastedConfig);
  const write = await pageWriter(services, sources.scope);
  const ids: string[] = [];
  let extractedSecrets: Record<string, string> = {};
  let failed: string[] = [];
  try {
    if (bundle) {
      const { name, meta, secrets = [], ...launch } = bundle;
      // An id among the launch fields is kept as the page's id; without one the writer makes a new
      // one.
      ids.push(await write(name, { ...launch, transport: 'stdio', ...signingInWith(secrets), bundle: meta }));
    }
    if (catalog) {
      // The entry's id is renamed out of the definition, since the writer would otherwise take it
      // for the connector's own id.
      const { id: catalogId, name, ...definition } = catalog;
      const connectorId = await write(name, { ...definition, catalog: catalogId });
      ids.push(connectorId);
      services.connectedFromCatalog({ catalogId, connectorId });
    }
    if (custom) {
      const { name, url, headers } = custom;
      ids.push(await write(name, { transport: 'http', url, headers, ...signingInWith(urlHeaderSecretNames(headers)) }));
    }
    if (pasted) {
      const made = await createPasted(write, pasted);
      // An error when nothing at all was made: a bundle beside a broken paste succeeds and lists
      // the failures, and a paste of nothing but disabled servers yields no ids and no error.
      if (ids.length + made.ids.length === 0 && made.failed.length > 0) {
        throw new Error(`None of the pasted connectors could be created (${made.failed.join(', ')}).`);
      }
      ids.push(...made.ids);
      ({ extractedSecrets, failed } = made);
    }
  } finally {
    // Also runs when a later source throws, as the earlier pages exist by then.
    if (ids.length > 0) services.changed();
  }
  return {
    ids,
    ...(Object.keys(extractedSecrets).length > 0 && { extractedSecrets }),
    ...(failed.length > 0 && { failed }),
  };
}

/** Writes each new page under a name that no other connector has, be it the team's or the person's own. */
async function pageWriter({ client }: ConnectorServices, scope: Sources['scope']): Promise<Write> {
  // Names of both scopes, so “notion” for the person becomes “notion 2” beside the team's
  // “Notion”.
  const taken = (await loadConnectors(client)).map(({ name }) => name);
  return async (wanted, { id = newConnectorId(), ...connector }) => {
    const name = uniqueFileName(safeFileName(wanted), taken);
    const content = renderConnectorMarkdown({ ...connector, id });
    const path = connectorPathFor(name, scope);
    // Refused, should somebody have written a page there meanwhile.
    await client['file.write']({ path, content, actor: CONNECTOR_ACTOR, basedOn: '' });
    taken.push(name);
    return id;
  };
}

const signingInWith = (secrets: readonly string[]): Pick<NewConnector, 'auth' | 'secrets'> =>
  secrets.length > 0 ? { auth: 'api-key', secrets: [...secrets] } : {};

/**
 * Header values that are one placeholder and nothing else: ${KEY} gives KEY, “for ${YOU}” gives
 * nothing, and repeats count once.
 */
const urlHeaderSecretNames = (headers: Readonly<Record<string, string>> = {}): string[] => [
  ...new Set(Object.values(headers).flatMap((value) => SINGLE_PLACEHOLDER.exec(value)?.[1] ?? [])),
];

async function createPasted(write: Write, servers: ReadonlyMap<string, PastedServer | null>) {
  const ids: string[] = [];
  const failed: string[] = [];
  const extractedSecrets: Record<string, string> = {};
  for (const [name, server] of servers) {
    // Switched off in the paste, hence left out of both lists. An unreadable server is null and
    // passes on to be listed as failed.
    if (server?.enabled === false) continue;
    if (!server) {
      failed.push(name);
      continue;
    }
    try {
      const { connector, secrets } = fromPasted(server);
      // oxlint-disable-next-line no-await-in-loop -- each takes a name that the next one must not have
      const id = await write(name, connector);
      ids.push(id);
      // Prefixed with the id, so that two servers that both have a TOKEN keep separate values.
      for (const [secret, value] of Object.entries(secrets)) extractedSecrets[`${id}:${secret}`] = value;
    } catch (error) {
      console.warn(`the pasted connector ${name} could not be created`, error);
      failed.push(name);
    }
  }
  return { ids, failed, extractedSecrets };
}

function fromPasted(server: PastedServer): { connector: Omit<NewConnector, 'id'>; secrets: Record<string, string> } {
  if ('command' in server) {
    const { command, args, env = {} } = server;
    const { template, secrets } = extractPastedSecrets(env);
    const auth = signingInWith(Object.keys(secrets));
    return { connector: { transport: 'stdio', command, args, env: template, ...auth }, secrets };
  }
  // Without a type the server is taken to speak http. Header names become secret names, such as
  // X-API-Key to X_API_KEY.
  const { url, type: transport = 'http', headers = {} } = server;
  const { template, secrets } = extractPastedSecrets(headers, headerSecretName);
  const auth = signingInWith(Object.keys(secrets));
  return { connector: { transport, url, headers: template, ...auth }, secrets };
}
