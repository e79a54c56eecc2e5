import { formatModelRef, parseModelRef } from '@corvelane/protocol/model/agents/models';
import type { ModelRegistry } from './registry.ts';

const GATEWAY_DEFAULT_MODEL_REF = 'corvelane:auto';
export const APP_DEFAULT_MODEL_REF = 'anthropic:claude-sonnet-5-5';

/** The models that were named for a run, the nearest first. */
interface ModelChain {
  readonly runParam?: string | undefined;
  readonly persona?: string | undefined;
  readonly workspace?: string | undefined;
}

const named = ({ runParam, persona, workspace }: ModelChain): string[] =>
  [runParam ?? '', persona ?? '', workspace ?? ''].filter(Boolean);

/** The first named model whose provider is usable. There is always an answer, even if no model will come of it. */
export function resolveModelRef(registry: ModelRegistry, chain: ModelChain): string {
  const usable = new Set<string>([...registry.enabled, ...registry.external()].map(({ id }) => id));
  const candidates = [...named(chain), GATEWAY_DEFAULT_MODEL_REF, APP_DEFAULT_MODEL_REF];
  return candidates.find((ref) => usable.has(parseModelRef(ref)?.providerId ?? '')) ?? firstModelRef(registry);
}

function firstModelRef(registry: ModelRegistry): string {
  const [profile] = registry.enabled;
  const modelId = profile?.defaultModel ?? registry.catalogs()[0]?.models[0]?.id;
  return profile && modelId ? formatModelRef(profile.id, modelId) : APP_DEFAULT_MODEL_REF;
}

/** The model that was wanted, when the run has to do with another. */
export function modelPassedOver(resolved: string, chain: ModelChain): string | undefined {
  const [wanted] = named(chain);
  return wanted === resolved ? undefined : wanted;
}
