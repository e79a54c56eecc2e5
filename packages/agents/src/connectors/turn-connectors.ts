// What the connectors of an agent give to one turn.
import { toolSlugOfId, toolSlugOfName } from '@corvelane/protocol/model/connectors/connector-tool-names';
import type { Tool, ToolSet } from 'ai';
import type { ResultSpill } from '../context/result-caps.ts';
import type { ConnectorGrant, ConnectorSetup } from './connector-setup.ts';
import type { ToolAccess } from './prompt/catalog.ts';

export interface ConnectorToolsOptions {
  readonly setup: ConnectorSetup;
  /** Of the setup's grants those that this conversation has. */
  readonly grants: readonly ConnectorGrant[];
  /** By connector id, what the names of its tools begin with, before "__". */
  readonly slugs: ReadonlyMap<string, string>;
  readonly connectorsOff: readonly string[];
  /** Connectors whose prompt sections earlier requests of the conversation carried. */
  readonly promptConnectorIds: readonly string[];
  readonly runId: string;
  readonly contextWindow?: number | undefined;
  readonly spill: ResultSpill;
  /** External agent programs call the tools without loading them first. */
  readonly toolAccess: ToolAccess;
  /** Whether the model can be shown a picture in a tool's answer. */
  readonly seesPictures: boolean;
  readonly signal?: AbortSignal | undefined;
}

export interface ConnectorTools {
  readonly tools: ToolSet;
  readonly promptSections: readonly string[];
  /** Sentences about connectors that the agent has and this turn lacks. */
  readonly skipped: readonly string[];
  readonly approval: ReadonlyMap<string, 'allow' | 'ask'>;
  /** Tools that the model is not sent before it loads them. */
  readonly deferred: ReadonlySet<string>;
  readonly definitions: ReadonlyMap<string, Pick<Tool, 'description' | 'inputSchema'>>;
  /** Connectors that have a prompt section. */
  readonly blockConnectorIds: readonly string[];
  /** Names of connectors that refused their sign-in; it grows during the turn. */
  readonly needsReconnect: ReadonlySet<string>;
}

export const noConnectorTools = (): ConnectorTools => ({
  tools: {},
  promptSections: [],
  skipped: [],
  approval: new Map(),
  deferred: new Set(),
  definitions: new Map(),
  blockConnectorIds: [],
  needsReconnect: new Set(),
});

export const connectorPromptBlock = ({ promptSections }: Pick<ConnectorTools, 'promptSections'>): string =>
  promptSections.join('\n\n');

export const skipSentence = (connectorName: string, reason: string): string =>
  `${connectorName} is set up for this agent but ${reason}.`;

/**
 * Tells the tools of several connectors apart by their names' slugs. A slug that says nothing, or that an earlier
 * connector has, is replaced by the connector's id: else one would answer calls that are meant for the other.
 */
export function slugsOf(connectors: Iterable<{ id: string; name: string }>): Map<string, string> {
  const all = [...connectors];
  const taken = new Set(all.map(({ id }) => toolSlugOfId(id)));
  const slugs = new Map<string, string>();
  for (const { id, name } of all) {
    const slug = toolSlugOfName(name);
    slugs.set(id, slug === '' || taken.has(slug) ? toolSlugOfId(id) : slug);
    taken.add(slug);
  }
  return slugs;
}

export const toolPrefix = (slug: string): string => `${slug}__`;
