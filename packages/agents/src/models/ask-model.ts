import { RpcError } from '@corvelane/protocol';
import { OWN_ENDPOINT_MODEL_FAILED } from '@corvelane/protocol/ipc/refusal-codes';
import { costOf } from '@corvelane/protocol/model/agents/costs';
import { parseModelRef } from '@corvelane/protocol/model/agents/models';
import type { AiFunding } from '@corvelane/protocol/model/vocabulary';
import { usageFromSdk } from '../runtime/run/usage.ts';
import { resolveModelRef } from './choose-model.ts';
import { failureSentence } from './failures/failure-sentence.ts';
import type { ModelRegistry } from './registry.ts';

/** The model for what belongs to no agent, and who pays for it. */
export function workspaceModel(
  registry: ModelRegistry,
  workspace: string | undefined,
): { modelRef: string; funding: AiFunding } {
  const modelRef = resolveModelRef(registry, { workspace });
  const { providerId } = parseModelRef(modelRef) ?? {};
  const isOwn = registry.enabled.some(({ id, credential }) => id === providerId && credential.kind !== 'account');
  return { modelRef, funding: isOwn ? 'byok' : 'allowance' };
}

/** One question and its answer, without instructions, tools or a conversation. */
export async function askModel(
  registry: ModelRegistry,
  modelRef: string,
  prompt: string,
  abortSignal: AbortSignal,
): Promise<{ text: string; costUsd: number }> {
  try {
    const model = await registry.languageModel(modelRef);
    const { generateText } = await import('ai');
    const { text, usage } = await generateText({ model, prompt, abortSignal });
    return { text, costUsd: costOf(usageFromSdk(usage), registry.modelInfo(modelRef)?.pricing).costUsd };
  } catch (error) {
    // What the person's own server says may tell more of their network than whoever asks should know.
    if (registry.ownEndpoint(modelRef)) throw new RpcError('the model call failed', OWN_ENDPOINT_MODEL_FAILED);
    throw new Error(failureSentence(error, registry), { cause: error });
  }
}
