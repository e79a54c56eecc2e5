import type { AgentTurnParams, TurnResult } from './turn/turn-params.ts';
import type { TurnParts } from './turn/turn-parts.ts';

/** What turns run on. A turn may start others, for its sub-agents. */
export interface AgentRuntime {
  readonly parts: TurnParts;
  readonly runAgent: (params: AgentTurnParams) => Promise<TurnResult>;
}
