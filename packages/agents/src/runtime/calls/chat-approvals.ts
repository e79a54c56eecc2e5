import { ownEntry, type ThreadMeta } from '@corvelane/protocol';
import { splitPrefixedToolName } from '@corvelane/protocol/model/connectors/connector-tool-names';
import type { ThreadStore } from '../../threads/store.ts';
import type { TurnSetup } from '../prepare/turn-setup.ts';
import type { AgentTurnParams } from '../turn/turn-params.ts';
import type { WaitingCall } from './waiting-calls.ts';

type Slugs = TurnSetup['connectors']['slugs'];

/** Connector tools that the person allowed for the whole conversation, with what the decisions add. */
export async function chatApprovals(
  store: ThreadStore,
  meta: ThreadMeta | null,
  { decisions, connectors: { slugs } }: Pick<TurnSetup, 'decisions' | 'connectors'>,
  waiting: readonly WaitingCall[],
): Promise<ReadonlySet<string>> {
  const allowed = decisions
    .filter(({ approved, allowForChat }) => approved && allowForChat)
    .flatMap(({ id }) => waiting.find((call) => call.id === id)?.toolName ?? [])
    .flatMap((toolName): [string, string][] => {
      const connectorId = connectorOf(toolName, slugs);
      // Other questions are asked anew each time.
      return connectorId === undefined ? [] : [[toolName, connectorId]];
    });
  const before = meta ? stillAllowed(meta, slugs) : [];
  const names = allowed.map(([toolName]) => toolName);
  if (meta && names.length > 0) {
    await store.patchMeta(meta.id, {
      connectorApprovals: [...new Set([...(meta.connectorApprovals ?? []), ...names])],
      approvedConnectors: { ...meta.approvedConnectors, ...Object.fromEntries(allowed) },
    });
  }
  return new Set([...before, ...names]);
}

/** Another connector may have the name by now of the one that a tool was allowed for. */
function stillAllowed(
  { connectorApprovals = [], approvedConnectors = {}, connectorIds = [] }: ThreadMeta,
  slugs: Slugs,
) {
  // As long as none of the conversation's connectors is gone, none has passed its name on.
  const areAllThere = connectorIds.every((id) => slugs.has(id));
  return connectorApprovals.filter((toolName) => {
    const connectorId = connectorOf(toolName, slugs);
    if (connectorId === undefined) return false;
    const allowedFor = ownEntry(approvedConnectors, toolName);
    return allowedFor === undefined ? areAllThere && connectorIds.includes(connectorId) : allowedFor === connectorId;
  });
}

function connectorOf(toolName: string, slugs: Slugs): string | undefined {
  const slug = splitPrefixedToolName(toolName)?.slug;
  return [...slugs].find(([, its]) => its === slug)?.[0];
}

/** Connector tools whose calls wait for the person. Other tools say so by themselves. */
export function askingTools(
  {
    params,
    setup,
  }: { readonly params: Pick<AgentTurnParams, 'persona'>; readonly setup: Pick<TurnSetup, 'connectorTools'> },
  approvedForChat: ReadonlySet<string>,
): string[] {
  if (params.persona.trusted) return [];
  const { approval } = setup.connectorTools;
  return [...approval.keys()].filter((name) => approval.get(name) === 'ask' && !approvedForChat.has(name));
}
