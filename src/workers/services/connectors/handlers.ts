/*
 * Answers window requests about connectors: listing, creating, changing, removing, testing and
 * signing in. Handlers given an id first resolve it to a connector. Reading and changing look
 * among the listed ones, while whatever contacts a server looks among the trusted ones. Edits of
 * existing pages go through changePage, which works on the text as it is at that moment, and the
 * windows are told afterwards. Testing and refreshing share one path: ask the server for its
 * tools, cache them, merge them into the page.
 */
import { parseConnector, updateConnectorMarkdown } from '@corvelane/agents/connectors/definitions/pages';
import { ConnectorSessionError, isUnauthorized } from '@corvelane/agents/connectors/sessions/session-error';
import { listAndStore, mergeToolRows } from '@corvelane/agents/connectors/tools/tool-cache';
import { joinedText } from '@corvelane/agents/connectors/tools/tool-result';
import { toolTokens } from '@corvelane/agents/connectors/tools/wire-tool';
import { loadPersonas } from '@corvelane/agents/personas/load';
import { parsePersona } from '@corvelane/agents/personas/pages';
import type { Connector, ConnectorToolCache, ConnectorToolRow, EngineHandlers } from '@corvelane/protocol';
import { permissionDenied } from '@corvelane/protocol/model/plugins/plugin-errors';
import { ownEntry } from '@corvelane/protocol/util/schema';
import { updatePageFrontmatter } from '@corvelane/storage';
import {
  changePage,
  CONNECTOR_ACTOR,
  connectorRows,
  requireConnector,
  type ConnectorServices,
} from './connector-services.ts';
import { createConnectors } from './create.ts';
import { parseDeviceCode } from './device-code.ts';

/** What windows ask about the connectors of a workspace. */
export function createConnectorHandlers(services: ConnectorServices) {
  const { client, cache, pool, changed, runtimeMissing } = services;
  return {
    'connector.list': async () => {
      const rows = await connectorRows(services, 'listed');
      return {
        connectors: rows.map((row) => {
          const needs = row.connector && runtimeMissing(row.connector);
          return needs ? { ...row, needs } : row;
        }),
      };
    },
    'connector.get': async ({ id }) => {
      const connector = await requireConnector(services, id, 'listed');
      const known = await cache.read(id);
      return { connector, cache: known, toolTokens: toolTokens(connector, known?.tools ?? []) };
    },
    'connector.create': (sources) => createConnectors(services, sources),
    'connector.update': async ({ id, patch }) => {
      const { path } = await ownConnector(services, id, 'change');
      await changePage(client, path, (markdown) => {
        const text = updateConnectorMarkdown(markdown, patch);
        const { problem } = parseConnector(path, text);
        // Looked at before it is written: the connector would be gone otherwise.
        if (problem) throw new Error(`the connector cannot be changed like this: ${problem}`);
        return text;
      });
      changed(id);
      return { connector: await requireConnector(services, id, 'listed') };
    },
    'connector.remove': async ({ id, deletePage }) => {
      const { path } = await ownConnector(services, id, 'remove');
      // Before the page goes: should a step up to the deletion throw, the connector can still be
      // found and the removal repeated.
      const removedFromAgents = await takeFromAgents(services, id);
      await pool.invalidate(id);
      if (deletePage) await client['page.delete']({ path, actor: CONNECTOR_ACTOR });
      await cache.delete(id);
      changed();
      return { removedFromAgents };
    },
    'connector.refreshTools': async ({ id }) => {
      const refreshed = await refreshAndMerge(services, await requireConnector(services, id, 'trusted'));
      changed(id);
      return { cache: refreshed.cache };
    },
    'connector.test': async ({ id }) => {
      // Outside the try: an unknown or untrusted id rejects, while failures of the server become
      // an answer with ok false.
      const connector = await requireConnector(services, id, 'trusted');
      const { name, auth } = connector;
      try {
        const { cache: listed, rows } = await refreshAndMerge(services, connector);
        changed(id);
        return { ok: true, toolCount: listed.tools.length, readOnlyCount: rows.filter((row) => row.readOnly).length };
      } catch (error) {
        if (!isUnauthorized(error)) return { ok: false, error: testFailureSentence(name, error) };
        const needed = auth === 'api-key' ? 'a new key' : 'a sign-in';
        return { ok: false, unauthorized: true, error: `${name} needs ${needed}.` };
      }
    },
    'connector.signIn': async ({ id, step }) => {
      const connector = await requireConnector(services, id, 'trusted');
      const { name, signIn } = connector;
      if (!signIn) throw new Error(`${name} does not sign in through its own tools.`);
      try {
        const answer = await pool.callTool(connector, signIn[step]);
        const { success, message, ...code } = parseDeviceCode(joinedText(answer));
        // Looked at before isError, so a message that reports success wins over an error flag.
        if (success) return { status: 'signed-in' };
        if (answer.isError) return { status: 'failed', message };
        // Message, address and code go out with the start step; any other step answers the bare
        // status.
        return { status: 'pending', ...(step === 'start' && { message, ...code }) };
      } catch (error) {
        return { status: 'failed', message: testFailureSentence(name, error) };
      }
    },
  } satisfies Partial<EngineHandlers>;
}

/**
 * Adds a full stop where the message has no closing mark: “Refused” becomes “Refused.”, “Refused!”
 * stays. Errors of other kinds are replaced by a general sentence, so their raw text does not
 * reach the person.
 */
const testFailureSentence = (name: string, error: unknown): string =>
  error instanceof ConnectorSessionError
    ? error.message.replace(/(?<![.!?…])$/, '.')
    : `${name} could not be reached on this computer.`;

/** One that the person may change here. */
async function ownConnector(services: ConnectorServices, id: string, action: string): Promise<Connector> {
  const connector = await requireConnector(services, id, 'listed');
  const { name, source } = connector;
  if (!source) return connector;
  const shipped = `“${name}” is shipped by the plugin “${source.pluginName}”`;
  throw permissionDenied(`${shipped}. ${action} it on the plugin's page instead.`);
}

/** Asks the server for its tools, and gives the page a row for each that is new. */
async function refreshAndMerge(
  { client, pool, cache: store }: ConnectorServices,
  connector: Connector,
): Promise<{ cache: ConnectorToolCache; rows: readonly ConnectorToolRow[] }> {
  const cache = await listAndStore(connector, pool, store);
  // Serves as the answer for a plugin's connector, and as the fallback below if the page no longer
  // parses.
  let rows = mergeToolRows(connector.tools, cache.tools);
  // Nothing is written for a plugin's connector; its merged rows live in the answer alone.
  if (connector.source) return { cache, rows };
  // The person may have blocked a tool while the server was thinking.
  await changePage(client, connector.path, (markdown) => {
    // May run again when the page turns out stale; rows is set on each attempt, so the caller gets
    // what the last one merged.
    rows = mergeToolRows(parseConnector(connector.path, markdown).connector?.tools ?? rows, cache.tools);
    return updateConnectorMarkdown(markdown, { tools: rows });
  });
  return { cache, rows };
}

/** Answers the names of the agents that had it. */
async function takeFromAgents({ client }: ConnectorServices, id: string): Promise<string[]> {
  const having = (await loadPersonas(client)).filter(({ connectors = {} }) => ownEntry(connectors, id) !== undefined);
  const taken = having.map(async ({ name, path }) => {
    await changePage(client, path, (markdown) => {
      // Parsed from the page at hand, not from the loaded list. If the page has this id and cnx_b,
      // just cnx_b is kept.
      const { [id]: _, ...kept } = parsePersona(path, markdown)?.connectors ?? {};
      // Null drops the field, rather than leaving an empty connectors entry behind.
      return updatePageFrontmatter(markdown, { connectors: Object.keys(kept).length > 0 ? kept : null });
    });
    return name;
  });
  // One page that cannot be changed holds up neither the others nor the removal; its agent is
  // missing from the names.
  const outcomes = await Promise.allSettled(taken);
  return outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []));
}
