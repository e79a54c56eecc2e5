/*
 * Works out which connectors a turn has, in what order and with which slugs, and asks the build's
 * `connectorTools` part for their tools. `connectorsOfTurn` has to run first, as its grants and
 * slugs feed both `connectorToolsOf` and `prefixesOf`.
 */
import type { AgentRun } from '@corvelane/protocol';
import { externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import { modelReads, parseModelRef } from '@corvelane/protocol/model/agents/models';
import type { ConnectorGrant } from '../../connectors/connector-setup.ts';
import { noConnectorTools, slugsOf, toolPrefix, type ConnectorTools } from '../../connectors/turn-connectors.ts';
import { profileById, type ProviderSdk } from '../../models/profiles.ts';
import type { ConnectorPrefix } from '../run/input-breakdown.ts';
import type { TurnIdentity } from '../run/run-record.ts';
import type { AgentTurnParams } from '../turn/turn-params.ts';
import type { TurnParts } from '../turn/turn-parts.ts';

export interface ConnectorsOfTurn {
  readonly grants: readonly ConnectorGrant[];
  /** By connector id. */
  readonly slugs: ReadonlyMap<string, string>;
}

/**
 * Those that the conversation had before come first, and one that is away for now keeps its place: what the person allowed
 * for a tool's name must not pass to another connector's tool.
 */
export function connectorsOfTurn(
  { connectors }: Pick<AgentTurnParams, 'connectors'>,
  { meta }: Pick<TurnIdentity, 'meta'>,
): ConnectorsOfTurn {
  const granted = new Map(connectors?.grants.map((grant) => [grant.connector.id, grant]));
  // Names from the grants are spread last, so they replace an entry of `connectors.names` for the
  // same id.
  const names = new Map([...(connectors?.names ?? []), ...Array.from(granted, nameOf)]);
  // Earlier ids a, b and grants b, c give a, b, c: the set keeps the first place of a repeated id.
  const ids = [...new Set([...(meta?.connectorIds ?? []), ...granted.keys()])];
  // An id without a grant drops out of `grants`, but still goes to `slugsOf` as long as its name
  // is known.
  return {
    grants: ids.flatMap((id) => granted.get(id) ?? []),
    slugs: slugsOf(ids.flatMap((id) => (names.has(id) ? [{ id, name: names.get(id)! }] : []))),
  };
}

const nameOf = ([id, { connector }]: readonly [string, ConnectorGrant]) => [id, connector.name] as const;

/**
 * The `!` relies on `connectorsOfTurn` having passed each granted id, which has a name by then, to
 * `slugsOf`.
 */
export const prefixesOf = ({ grants, slugs }: ConnectorsOfTurn): ConnectorPrefix[] =>
  grants.map(({ connector: { id, name } }) => ({ connector: name, prefix: toolPrefix(slugs.get(id)!) }));

export async function connectorToolsOf(
  { connectorTools }: Pick<TurnParts, 'connectorTools'>,
  params: AgentTurnParams,
  turn: { identity: TurnIdentity; run: AgentRun; connectors: ConnectorsOfTurn; connectorsOff: readonly string[] },
): Promise<ConnectorTools> {
  const { connectors: setup, store } = params;
  if (!setup) return noConnectorTools();
  const { identity, run, connectors, connectorsOff } = turn;
  return connectorTools({
    setup,
    ...connectors,
    connectorsOff,
    promptConnectorIds: identity.meta?.promptConnectorIds ?? [],
    runId: run.id,
    contextWindow: identity.info?.contextWindow,
    spill: (key, text) => store.writeResult(identity.threadId, key, text),
    toolAccess: externalAgentOf(identity.modelRef) ? 'direct' : 'load_tools',
    seesPictures: seesPictures(params, identity),
    signal: params.signal,
  });
}

/** The clients of other providers write a picture in a tool's answer out as text. */
const SHOWING_PICTURES: readonly ProviderSdk[] = ['anthropic', 'openai', 'google', 'corvelane'];

function seesPictures({ registry }: AgentTurnParams, { modelRef, info }: TurnIdentity): boolean {
  const profile = profileById(registry.enabled, parseModelRef(modelRef)?.providerId ?? '');
  // Unknown picture support counts as yes, since only `false` from `modelReads` rules it out; a
  // missing profile means no.
  return profile !== null && SHOWING_PICTURES.includes(profile.sdk) && modelReads(info?.inputs, 'image') !== false;
}
