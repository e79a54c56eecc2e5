// Tells a model which tools it could load, in as many words as its context window has room for.
import { estimateTokens } from '@corvelane/protocol/util/tokens';
import { firstSentence } from './server-text.ts';

const CATALOG_MAX_TOKENS = 4_000;
/**
 * The share decides for small windows and the maximum from 80,000 tokens up: 8,000 gives 400,
 * while the default 128,000 would give 6,400 and is held to 4,000.
 */
const CATALOG_WINDOW_SHARE = 0.05;
const DEFAULT_CONTEXT_WINDOW = 128_000;

export type ToolAccess = 'load_tools' | 'direct';

export interface CatalogConnector {
  readonly id: string;
  readonly name: string;
  readonly tools: readonly { readonly name: string; readonly description: string }[];
}

/**
 * Ordered from most to least detail: catalogBlocks finds the next form by adding one to the index,
 * so a new tier must go in at its right place.
 */
const TIERS = ['full', 'names', 'collapsed'] as const;
type Tier = (typeof TIERS)[number];

interface Block {
  readonly connector: CatalogConnector;
  readonly tier: Tier;
  readonly text: string;
  readonly tokens: number;
}

export const catalogBudget = (contextWindow = DEFAULT_CONTEXT_WINDOW): number =>
  Math.min(CATALOG_MAX_TOKENS, Math.floor(contextWindow * CATALOG_WINDOW_SHARE));

/** The catalog of each connector, by its id. The longest is shortened first; what cannot be shorter stays. */
export function catalogBlocks(
  connectors: readonly CatalogConnector[],
  budget: number,
  access: ToolAccess = 'load_tools',
): Map<string, string> {
  const blocks = connectors.map((connector) => blockOf(connector, 'full', access));
  let total = blocks.reduce((sum, { tokens }) => sum + tokens, 0);
  // Each round moves one block one tier down, so the loop ends after at most two rounds per
  // connector. With everything collapsed it stops even if the total is still over budget, so the
  // result can exceed it.
  while (total > budget) {
    const longest = blocks.filter(({ tier }) => tier !== 'collapsed').toSorted(longestFirst)[0];
    if (!longest) break;
    const shorter = blockOf(longest.connector, TIERS[TIERS.indexOf(longest.tier) + 1]!, access);
    // Replaced in place, so the map keeps the order of the connectors given.
    blocks[blocks.indexOf(longest)] = shorter;
    total += shorter.tokens - longest.tokens;
  }
  return new Map(blocks.map(({ connector, text }) => [connector.id, text]));
}

/**
 * Equal lengths fall back to the smaller id, which makes the choice independent of input order.
 */
const longestFirst = (a: Block, b: Block): number => b.tokens - a.tokens || (a.connector.id < b.connector.id ? -1 : 1);

function blockOf(connector: CatalogConnector, tier: Tier, access: ToolAccess): Block {
  const text = renderBlock(connector, tier, access);
  return { connector, tier, text, tokens: estimateTokens(text) };
}

export function renderBlock({ name, tools }: CatalogConnector, tier: Tier, access: ToolAccess): string {
  if (tier === 'collapsed') {
    const how =
      access === 'direct' ? 'call them directly by name' : 'load by name with load_tools, callable on the next step';
    return `${name} (${tools.length} tools): ${how}`;
  }
  const lines = tools.map((tool) =>
    tier === 'full' ? `- ${tool.name}: ${firstSentence(tool.description)}` : `- ${tool.name}`,
  );
  return ['Tools:', ...lines].join('\n');
}
