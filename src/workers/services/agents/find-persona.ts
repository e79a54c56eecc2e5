/*
 * Finds an agent by id among the orchestrator's current personas, and throws an RpcError with
 * UNKNOWN_AGENT when none has it.
 */
import { RpcError, UNKNOWN_AGENT, type Persona } from '@corvelane/protocol';
import type { Workspace } from '../../workspace/workspace.ts';

export async function personaById({ orchestrator }: Workspace, agentId: string): Promise<Persona> {
  const persona = (await orchestrator.personas()).find(({ id }) => id === agentId);
  if (!persona) throw new RpcError(`unknown agent: ${agentId}`, UNKNOWN_AGENT);
  return persona;
}
