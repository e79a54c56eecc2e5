/*
 * Finds out whether a provider works by sending one small request to a model it offers. The
 * catalog gives the model id, the registry builds the model, and a failure while building or
 * calling it is returned as a kind and a sentence, not thrown.
 */
import type { RunErrorKind } from '@corvelane/protocol';
import { formatModelRef } from '@corvelane/protocol/model/agents/models';
import { classifyLoopError } from './failures/classify-error.ts';
import { failureSentence } from './failures/failure-sentence.ts';
import { cheapestOf } from './lists/catalog.ts';
import type { ModelRegistry } from './registry.ts';

const PROBE_OUTPUT_TOKENS = 16;
/** A server on the person's own computer may load the model first. */
const PATIENCE_MS = 60_000;

export interface ProviderTest {
  ok: boolean;
  /**
   * Empty when no model could be chosen.
   */
  modelRef: string;
  errorKind?: RunErrorKind;
  message: string;
}

/** Asks a provider for one word, from the model that costs least. */
export async function testProfile(
  registry: ModelRegistry,
  profileId: string,
  patienceMs = PATIENCE_MS,
): Promise<ProviderTest> {
  const catalog = registry.catalogs().find(({ providerId }) => providerId === profileId);
  // The provider's default and then its first model step in when no cheapest one is found.
  const modelId = catalog && (cheapestOf(catalog.models) ?? catalog.defaultModel ?? catalog.models[0]?.id);
  if (!modelId) {
    const missing = profileId === 'custom' ? 'address' : 'key';
    // A provider without a catalog is not usable yet; one with a catalog merely has an empty list.
    const message = catalog ? 'This provider offers no models yet.' : `No ${missing} is set for this provider yet.`;
    return { ok: false, modelRef: '', errorKind: 'model_unavailable', message };
  }
  const modelRef = formatModelRef(profileId, modelId);
  try {
    // Inside the `try`, because this already rejects when the key is missing.
    const model = await registry.languageModel(modelRef);
    const { generateText } = await import('ai');
    await generateText({
      model,
      prompt: 'Reply with the single word: ok',
      maxOutputTokens: PROBE_OUTPUT_TOKENS,
      abortSignal: AbortSignal.timeout(patienceMs),
    });
    return { ok: true, modelRef, message: 'ok' };
  } catch (error) {
    const errorKind = classifyLoopError(error, profileId);
    return { ok: false, modelRef, errorKind, message: failureSentence(error, registry) };
  }
}
