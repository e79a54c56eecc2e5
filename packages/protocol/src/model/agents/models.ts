import { record, z } from '../../util/schema.ts';
import { ModelPricing } from './costs.ts';

export const ModelInput = z.enum(['text', 'image', 'pdf', 'audio', 'video']);
export type ModelInput = z.infer<typeof ModelInput>;

/** One model as a catalog lists it. */
export const ModelInfo = record({
  /** The provider's own id: what follows the separator in a model reference. */
  id: z.string(),
  label: z.string(),
  contextWindow: z.int().min(1).optional(),
  maxOutput: z.int().min(1).optional(),
  pricing: ModelPricing.optional(),
  reasoning: z.boolean().optional(),
  /** Absent means that nothing is known, never that the model reads text alone. */
  inputs: z.array(ModelInput).optional(),
  /** The vendor behind the model, for a gateway that routes to several. */
  vendor: z.string().optional(),
});
export type ModelInfo = z.infer<typeof ModelInfo>;

/** The models that one enabled provider offers for runs. */
export const ProviderCatalog = record({
  providerId: z.string(),
  label: z.string(),
  models: z.array(ModelInfo),
  /** Used when a run names no model of this provider. */
  defaultModel: z.string().optional(),
});
export type ProviderCatalog = z.infer<typeof ProviderCatalog>;

/** The full list of one provider, for the model picker. */
export const ProviderModels = record({
  providerId: z.string(),
  label: z.string(),
  models: z.array(ModelInfo),
  /** Ids of the models to offer first. */
  recommended: z.array(z.string()),
});
export type ProviderModels = z.infer<typeof ProviderModels>;

export const MODEL_REF_SEPARATOR = ':';

/** The application's own model gateway, reached through the account. */
export const GATEWAY_PROVIDER_ID = 'corvelane';

interface ModelRef {
  providerId: string;
  modelId: string;
}

/** Splits at the first separator only, since a model id may hold further ones. */
export function parseModelRef(ref: string): ModelRef | null {
  const at = ref.indexOf(MODEL_REF_SEPARATOR);
  if (at <= 0 || at === ref.length - 1) return null;
  return { providerId: ref.slice(0, at), modelId: ref.slice(at + 1) };
}

export function formatModelRef(providerId: string, modelId: string): string {
  return providerId + MODEL_REF_SEPARATOR + modelId;
}

/** Whether a model reads a kind of input; null when nothing is known of its inputs. */
export function modelReads(inputs: readonly ModelInput[] | undefined, input: ModelInput): boolean | null {
  return inputs ? inputs.includes(input) : null;
}
