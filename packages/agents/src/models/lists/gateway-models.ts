// The account's model gateway passes each request on to the vendor of its model, in that vendor's own form.
import { GATEWAY_PROVIDER_ID, type ModelInfo } from '@corvelane/protocol/model/agents/models';
import { modelInfo } from './catalog.ts';

interface FundedModel {
  provider: string;
  model: string;
}

const of = (provider: string, ...models: string[]): FundedModel[] => models.map((model) => ({ provider, model }));

export const FUNDED_MODELS: readonly FundedModel[] = [
  ...of('anthropic', 'claude-sonnet-5-5', 'claude-opus-5-5'),
  ...of('openai', 'gpt-6-luna', 'gpt-6.1-terra', 'gpt-6.1-sol'),
  ...of('google', 'gemini-4-hydrogen', 'gemini-4-neon', 'gemini-4-carbon'),
];

/** What the gateway's "auto" stands for. */
const AUTO_MODEL: FundedModel = { provider: 'openai', model: 'gpt-6-luna' };

/** The vendors whose forms the gateway can be spoken to in. */
const GATEWAY_VENDORS = ['openai', 'anthropic', 'google'] as const;
export type GatewayVendor = (typeof GATEWAY_VENDORS)[number];

const fundedModel = (modelId: string): FundedModel | undefined =>
  modelId === 'auto' ? AUTO_MODEL : FUNDED_MODELS.find(({ model }) => model === modelId);

export const fundedLabel = ({ provider, model }: FundedModel): string => modelInfo(provider, model)?.label ?? model;

export function gatewayVendor({ id, vendor }: Pick<ModelInfo, 'id' | 'vendor'>): string | undefined {
  return vendor && vendor !== GATEWAY_PROVIDER_ID ? vendor : fundedModel(id)?.provider;
}

/** The vendor whose client reaches a gateway model, or nothing when none can. */
export function servingVendor(model: Pick<ModelInfo, 'id' | 'vendor'>): GatewayVendor | undefined {
  const vendor = gatewayVendor(model);
  return GATEWAY_VENDORS.find((known) => known === vendor);
}

export const runsOnGateway = (model: Pick<ModelInfo, 'id' | 'vendor'>): boolean => servingVendor(model) !== undefined;
