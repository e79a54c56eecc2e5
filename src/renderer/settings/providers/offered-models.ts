import type { ModelInfo, ProviderModels } from '@corvelane/protocol';
import { formatTokensCompact } from '../../ui/format/costs.ts';

/** What a provider offers while nobody has chosen. One that recommends nothing, as an endpoint of one's own, offers all. */
const unchosen = ({ models, recommended }: ProviderModels): readonly string[] =>
  recommended.length > 0 ? recommended : models.map(({ id }) => id);

export const offeredIds = (provider: ProviderModels, chosen: readonly string[] | undefined): readonly string[] =>
  chosen ?? unchosen(provider);

/** The choice after one model was switched; null when it is what would be offered anyway. */
export function withModel(
  provider: ProviderModels,
  chosen: readonly string[] | undefined,
  model: string,
  on: boolean,
): string[] | null {
  const before = offeredIds(provider, chosen);
  const offered = provider.models.map(({ id }) => id).filter((id) => (id === model ? on : before.includes(id)));
  const usual = unchosen(provider);
  return offered.length === usual.length && offered.every((id) => usual.includes(id)) ? null : offered;
}

/** "200k context · $3 in · $15 out per million tokens" */
export function modelHint({ contextWindow, pricing }: Pick<ModelInfo, 'contextWindow' | 'pricing'>): string {
  const price = pricing ? `$${pricing.inMTok} in · $${pricing.outMTok} out per million tokens` : 'no published price';
  return contextWindow ? `${formatTokensCompact(contextWindow)} context · ${price}` : price;
}
