import type { ThreadMeta } from '@corvelane/protocol';
import { modelPassedOver, resolveModelRef } from '../../models/choose-model.ts';
import type { AgentTurnParams } from './turn-params.ts';

export interface TurnModel {
  /** The person's own choice for the conversation. */
  readonly pinned?: string | undefined;
  readonly modelRef: string;
  /** The model that was asked for, when the turn has to do with another. */
  readonly modelWanted?: string | undefined;
}

const turnPin = ({ modelRef }: Pick<AgentTurnParams, 'modelRef'>, meta: ThreadMeta | null): string | undefined =>
  (modelRef ?? meta?.runModelRef) || undefined;

export function resolveTurnModelRef(params: AgentTurnParams, meta: ThreadMeta | null): TurnModel {
  const pinned = turnPin(params, meta);
  const chain = { runParam: pinned, persona: params.persona.model, workspace: params.workspaceModelRef };
  const modelRef = resolveModelRef(params.registry, chain);
  return { pinned, modelRef, modelWanted: modelPassedOver(modelRef, chain) };
}
