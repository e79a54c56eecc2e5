// The tools that each connector listed last, so that a turn need not ask its server.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ConnectorToolRow } from '@corvelane/protocol';
import {
  ConnectorId,
  ConnectorToolCache,
  type CachedToolDefinition,
} from '@corvelane/protocol/model/connectors/connectors';
import { sha256Hex } from '@corvelane/protocol/util/digest';
import { parseJsonAs, readFileIfPresent, writeFileAtomic } from '@corvelane/storage';
import { canonicalJson } from '../../runtime/calls/canonical-json.ts';
import type { ConnectorSessions, ListedTools, ToolCacheStore } from '../connector-setup.ts';

const CACHE_DIR = '.corvelane/connectors';

export function cacheStore(workspaceRoot: string): ToolCacheStore {
  const fileOf = (id: string): string => join(workspaceRoot, CACHE_DIR, `${ConnectorId.parse(id)}.json`);
  return {
    async read(id) {
      const bytes = await readFileIfPresent(fileOf(id)).catch(() => null);
      const parsed = bytes && parseJsonAs(bytes.toString('utf8'), ConnectorToolCache);
      return parsed?.ok ? parsed.value : null;
    },
    write: (id, cache) => writeFileAtomic(fileOf(id), `${JSON.stringify(cache, null, 2)}\n`),
    delete: (id) => rm(fileOf(id), { force: true }),
  };
}

/** Changes with whatever a model is told of a tool, and not with the order of the list. */
export function fingerprintOf(tools: readonly CachedToolDefinition[]): string {
  const digests = tools.map(({ name, description, inputSchema }) => {
    return `${name}:${sha256Hex(canonicalJson([name, description, inputSchema]) ?? name)}`;
  });
  return sha256Hex(digests.toSorted().join('\n'));
}

export const cacheOf = ({ defs: tools, instructions, serverInfo }: ListedTools): ConnectorToolCache => ({
  tools,
  ...(instructions && { instructions }),
  ...(serverInfo && { serverInfo }),
  fingerprint: fingerprintOf(tools),
  fetchedAt: new Date().toISOString(),
});

export async function listAndStore(
  connector: Parameters<ConnectorSessions['listAll']>[0],
  pool: ConnectorSessions,
  store: ToolCacheStore,
  options?: Parameters<ConnectorSessions['listAll']>[1],
): Promise<ConnectorToolCache> {
  const cache = cacheOf(await pool.listAll(connector, options));
  await store.write(connector.id, cache);
  return cache;
}

/** The page's rows for a fresh list. What the person settled for a tool stays. */
export function mergeToolRows(
  rows: readonly ConnectorToolRow[],
  tools: readonly CachedToolDefinition[],
): ConnectorToolRow[] {
  const kept = new Map(rows.map((row) => [row.name, row]));
  return tools.map(({ name, annotations }) => {
    const known = kept.get(name);
    if (known) return known;
    return annotations?.['readOnlyHint'] === true
      ? { name, permission: 'allow', readOnly: true }
      : { name, permission: 'ask' };
  });
}
