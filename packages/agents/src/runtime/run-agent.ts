import { withThreadLock } from '../threads/lock.ts';
import type { AgentRuntime } from './agent-runtime.ts';
import { dispatchTurn } from './dispatch-turn.ts';
import type { TurnParts } from './turn/turn-parts.ts';

/** The one way in which turns start. Those of one conversation run one after another, in the order they asked. */
export function agentRuntime(parts: TurnParts): AgentRuntime {
  const runtime: AgentRuntime = {
    parts,
    async runAgent(params) {
      const over = new AbortController();
      const turn = () => dispatchTurn(runtime, { ...params, over: over.signal });
      try {
        return await (params.threadId === undefined ? turn() : withThreadLock(params.threadId, turn));
      } finally {
        over.abort();
      }
    },
  };
  return runtime;
}
