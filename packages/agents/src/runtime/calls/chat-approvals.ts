import type { ThreadMeta } from '@corvelane/protocol';
import type { ThreadStore } from '../../threads/store.ts';
import type { TurnSetup } from '../prepare/turn-setup.ts';
import type { AgentTurnParams, ApprovalDecision } from '../turn/turn-params.ts';
import type { WaitingCall } from './waiting-calls.ts';

/** Connector tools that the person allowed for the whole conversation, with what the decisions add. */
export async function chatApprovals(
  store: ThreadStore,
  meta: ThreadMeta | null,
  decisions: readonly ApprovalDecision[],
  waiting: readonly WaitingCall[],
): Promise<ReadonlySet<string>> {
  const before = meta?.connectorApprovals ?? [];
  const allowed = decisions
    .filter(({ approved, allowForChat }) => approved && allowForChat)
    .flatMap(({ id }) => waiting.find((call) => call.id === id)?.toolName ?? [])
    // Other questions are asked anew each time.
    .filter((toolName) => toolName.includes('__'));
  const names = new Set([...before, ...allowed]);
  if (meta && names.size > before.length) await store.patchMeta(meta.id, { connectorApprovals: [...names] });
  return names;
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
