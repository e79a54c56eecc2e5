import type { DispatchHandOff } from '@corvelane/agents/actions/hand-off';
import type { ModelRegistry, ThreadStore } from '@corvelane/agents';
import type { Orchestrator } from '@corvelane/agents/orchestrator/orchestrator';
import type { Engine } from '@corvelane/core/engine/engine';
import { RpcError, UNKNOWN_AGENT, type Actor, type EngineClient, type Persona } from '@corvelane/protocol';
import type { CloudTurns } from './cloud-turns.ts';

export const NO_TASKS = 'Work cannot be handed to another agent yet, because there are no tasks.';

/** What answers questions about agents and their conversations. */
export interface AgentServices {
  readonly engine: Engine;
  readonly client: EngineClient;
  readonly store: ThreadStore;
  readonly registry: ModelRegistry;
  readonly orchestrator: Orchestrator;
  readonly cloud: CloudTurns;
  /** Absent where there are no tasks to hand work to. */
  readonly dispatch?: DispatchHandOff | undefined;
  /** As whom the person's decisions are written. */
  readonly actor: Actor;
}

export async function personaById({ orchestrator }: AgentServices, agentId: string): Promise<Persona> {
  const persona = (await orchestrator.personas()).find(({ id }) => id === agentId);
  if (!persona) throw new RpcError(`unknown agent: ${agentId}`, UNKNOWN_AGENT);
  return persona;
}
