import type { CachedToolDefinition, ConnectorToolCache } from '@corvelane/protocol';
import type { Tool, ToolSet } from 'ai';
import { resultCap } from '../../context/result-caps.ts';
import { orTimeUp } from '../../runtime/calls/tool-time-limit.ts';
import type { ConnectorGrant } from '../connector-setup.ts';
import { catalogBlocks, catalogBudget, type CatalogConnector } from '../prompt/catalog.ts';
import { boundServerText, serverNotesSection } from '../prompt/server-text.ts';
import { ConnectorSessionError, isUnauthorized } from '../sessions/session-error.ts';
import { skipSentence, type ConnectorTools, type ConnectorToolsOptions } from '../turn-connectors.ts';
import { connectorTool } from './connector-tool.ts';
import { listAndStore } from './tool-cache.ts';
import { isFunctionName, prefixedToolName } from './tool-names.ts';

/** What one connector gives to a turn. */
interface Share {
  readonly grant: ConnectorGrant;
  readonly catalog: CatalogConnector;
  readonly instructions?: string | undefined;
  /** None for a connector that is switched off. */
  readonly tools: readonly OfferedTool[];
}

interface OfferedTool {
  readonly name: string;
  readonly tool: Tool;
  readonly approval: 'allow' | 'ask';
  readonly deferred: boolean;
}

/** A connector gives either a share, or a sentence about why the turn lacks it, or nothing that anybody would miss. */
type Given = Share | string | null;

/** The tools of an agent's connectors. None of them can keep a turn from starting. */
export async function connectorTools(options: ConnectorToolsOptions): Promise<ConnectorTools> {
  const needsReconnect = new Set<string>();
  const given = await Promise.all(options.grants.map((grant) => shareOf(grant, options, needsReconnect)));
  const shares = given.filter((share): share is Share => typeof share === 'object' && share !== null);
  const offered = shares.flatMap(({ tools }) => tools);
  const blocks = catalogBlocks(
    shares.map(({ catalog }) => catalog),
    catalogBudget(options.contextWindow),
    options.toolAccess,
  );
  return {
    tools: Object.fromEntries(offered.map(({ name, tool }) => [name, tool])) as ToolSet,
    promptSections: shares.map(({ grant: { connector }, instructions }) =>
      serverNotesSection(connector.name, { instructions, notes: connector.notes, catalog: blocks.get(connector.id)! }),
    ),
    skipped: given.filter((sentence): sentence is string => typeof sentence === 'string'),
    approval: new Map(offered.map(({ name, approval }) => [name, approval])),
    deferred: new Set(offered.filter(({ deferred }) => deferred).map(({ name }) => name)),
    definitions: new Map(offered.map(({ name, tool }) => [name, tool])),
    blockConnectorIds: shares.map(({ grant }) => grant.connector.id),
    needsReconnect,
  };
}

async function shareOf(
  grant: ConnectorGrant,
  options: ConnectorToolsOptions,
  needsReconnect: Set<string>,
): Promise<Given> {
  const { setup, connectorsOff, promptConnectorIds, slugs, signal } = options;
  const { connector } = grant;
  const { id, name } = connector;
  const isOff = connectorsOff.includes(id);
  // What the conversation's prompt has said of a connector stays, because the provider charges for every change of it.
  if (isOff && !promptConnectorIds.includes(id)) return null;
  if (!isOff) {
    if (!setup.connected(id)) return skipSentence(name, 'not connected on this computer');
    const missing = setup.runtimeMissing(connector);
    if (missing) return skipSentence(name, missing.charAt(0).toLowerCase() + missing.slice(1));
  }
  try {
    let listed = await setup.cache.read(id);
    if (!listed && !isOff) {
      listed = await orTimeUp(() => listAndStore(connector, setup.pool, setup.cache, { forTurn: true }), signal);
    }
    const permitted = listed ? permittedTools(grant, listed) : [];
    if (permitted.length === 0) return null;
    const named = permitted.map((definition) => ({
      definition,
      name: prefixedToolName(slugs.get(id)!, definition.name),
      description: boundServerText(definition.description ?? ''),
    }));
    return {
      grant,
      catalog: { id, name, tools: named },
      instructions: listed?.instructions,
      tools: isOff ? [] : named.map((tool) => offeredTool(grant, tool, options, () => needsReconnect.add(name))),
    };
  } catch (error) {
    if (isUnauthorized(error)) needsReconnect.add(name);
    return buildFailureSentence(name, error);
  }
}

/** A tool that the person has no row for has not been looked at yet. */
function permittedTools({ connector, mode }: ConnectorGrant, { tools }: ConnectorToolCache): CachedToolDefinition[] {
  const rows = new Map(connector.tools.map((row) => [row.name, row]));
  const permitted = tools.filter((tool) => {
    const row = rows.get(tool.name);
    return row && row.permission !== 'block' && (mode === 'change' || row.readOnly === true);
  });
  const callable = permitted.filter((tool) => isFunctionName(tool.name));
  const dropped = permitted.length - callable.length;
  if (dropped > 0) {
    console.warn(`${connector.name}: skipped ${dropped} tool(s) whose server-given name is not a valid function name.`);
  }
  return callable;
}

function offeredTool(
  { connector }: ConnectorGrant,
  { name, definition }: { name: string; definition: CachedToolDefinition },
  { setup, runId, contextWindow, spill, seesPictures }: ConnectorToolsOptions,
  onRefused: () => void,
): OfferedTool {
  const row = connector.tools.find((tool) => tool.name === definition.name);
  const { pool, ledger } = setup;
  return {
    name,
    approval: row?.permission === 'allow' ? 'allow' : 'ask',
    deferred: row?.alwaysLoaded !== true,
    tool: connectorTool(connector, definition, {
      pool,
      ledger: ledger && !row?.readOnly ? { ledger, runId } : undefined,
      cap: resultCap(contextWindow),
      spill,
      seesPictures,
      onRefused,
    }),
  };
}

function buildFailureSentence(name: string, error: unknown): string {
  if (!(error instanceof ConnectorSessionError)) return `${name} could not be reached on this computer.`;
  const sentence = error.message.trim();
  return sentence.endsWith('.') ? sentence : `${sentence}.`;
}
