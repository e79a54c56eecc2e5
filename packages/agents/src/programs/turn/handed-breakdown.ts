// How the input of a program's turn divides by origin. Its own requests are never seen, so what we handed it counts once.
import type { InputBreakdown } from '@corvelane/protocol';
import { estimateTokens, estimateTokensOfChars } from '@corvelane/protocol/util/tokens';
import { connectorToolChars, type ConnectorPrefix } from '../../runtime/run/input-breakdown.ts';

interface Handed {
  readonly core: string;
  readonly memory: string;
  readonly skills: string;
  readonly catalog: string;
  /** By name, the length of each definition that was offered. */
  readonly toolChars: ReadonlyMap<string, number>;
  /** Those that the program has loaded, by its own search. */
  readonly loaded: Iterable<string>;
  readonly conversationChars: number;
  readonly cacheRead: number;
  readonly requests: number | undefined;
}

export function handedBreakdown(handed: Handed, connectors: readonly ConnectorPrefix[]): InputBreakdown {
  const { toolChars, cacheRead, requests } = handed;
  const loaded = [...new Set(handed.loaded)].flatMap((name) => {
    const chars = toolChars.get(name);
    return chars === undefined ? [] : [{ name, chars }];
  });
  const ofWorkspace = loaded.filter(({ name }) => !name.includes('__'));
  const ofConnectors = Object.fromEntries(
    loaded.filter((tool) => !ofWorkspace.includes(tool)).map(({ name, chars }) => [name, chars]),
  );
  const loadedTools = connectorToolChars(ofConnectors, connectors)
    .filter(({ tools }) => tools > 0)
    .map(({ connector, tools, chars }) => ({ connector, tools, tokens: estimateTokensOfChars(chars) }));
  const shares = {
    systemPrompt: estimateTokens(handed.core),
    workspaceTools: estimateTokensOfChars(sum(ofWorkspace.map(({ chars }) => chars))),
    skills: estimateTokens(handed.skills),
    memory: estimateTokens(handed.memory),
    catalog: estimateTokens(handed.catalog),
    conversation: estimateTokensOfChars(handed.conversationChars),
  };
  return {
    input: sum(Object.values(shares)) + sum(loadedTools.map(({ tokens }) => tokens)),
    ...(requests && { requests }),
    basis: 'handed',
    cacheRead,
    ...shares,
    loadedTools,
    digest: 0,
    summaryCall: 0,
  };
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0);
