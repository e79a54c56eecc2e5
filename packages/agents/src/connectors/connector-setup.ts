// What a turn needs of an agent's connectors.
import type { CachedToolDefinition, Connector, ConnectorGrantMode, ConnectorToolCache } from '@corvelane/protocol';
import type { ToolAnswer } from './tools/tool-result.ts';

export interface ConnectorGrant {
  readonly connector: Connector;
  readonly mode: ConnectorGrantMode;
}

/** The open sessions with connectors' servers. */
export interface ConnectorSessions {
  /** How long an agent waits for one call. */
  readonly callTimeoutMs: number;
  /** A turn does not wait again for a server that kept one waiting a moment ago. */
  listAll(connector: Connector, options?: { forTurn?: boolean }): Promise<ListedTools>;
  callTool(connector: Connector, name: string, args?: object, signal?: AbortSignal): Promise<ToolAnswer>;
  invalidate(connectorId: string): Promise<void>;
}

export interface ListedTools {
  defs: CachedToolDefinition[];
  instructions?: string | undefined;
  serverInfo?: ConnectorToolCache['serverInfo'];
}

/** The tools that each connector listed last. */
export interface ToolCacheStore {
  read(connectorId: string): Promise<ConnectorToolCache | null>;
  write(connectorId: string, cache: ConnectorToolCache): Promise<void>;
  delete(connectorId: string): Promise<void>;
}

/** Remembers changing calls, so that a turn that is run again does not repeat one. */
export interface ActionLedger {
  begin(call: {
    runId: string;
    connectorId: string;
    tool: string;
    key: string;
    toolCallId: string;
  }): Promise<LedgerAnswer>;
}

export type LedgerAnswer =
  | { kind: 'done'; output: unknown }
  | { kind: 'uncertain' }
  | { kind: 'new'; settle(outcome: { kind: 'done'; output: unknown } | { kind: 'not_sent' }): Promise<void> };

export interface ConnectorSetup {
  readonly grants: readonly ConnectorGrant[];
  readonly pool: ConnectorSessions;
  readonly cache: ToolCacheStore;
  connected(connectorId: string): boolean;
  /** What this computer lacks to run the connector's program. */
  runtimeMissing(connector: Connector): string | null;
  readonly ledger?: ActionLedger;
  /** By id, to name connectors that are gone. */
  readonly names?: ReadonlyMap<string, string>;
}
