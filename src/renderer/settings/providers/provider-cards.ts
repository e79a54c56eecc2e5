import { GATEWAY_PROVIDER_ID } from '@corvelane/protocol/model/agents/models';
import type { ProviderProfileState } from '@corvelane/shared/bridge/providers';
import { KEY_PROVIDERS } from '../../parts/providers/provider-keys.ts';

export interface ProviderCard extends ProviderProfileState {
  label: string;
  blurb: string;
  /** How many of its models this workspace offers, and how many it has. */
  offered: number;
  models: number;
}

interface Listed {
  providerId: string;
  models: readonly unknown[];
}

const OTHERS = [
  {
    id: GATEWAY_PROVIDER_ID,
    label: 'Corvelane AI',
    blurb: 'Auto, Claude, GPT and Gemini, paid for by your account',
  },
  {
    id: 'custom',
    label: 'Custom endpoint',
    blurb: 'Any OpenAI-compatible server, including one running on this computer',
  },
];

export function providerCards(
  profiles: readonly ProviderProfileState[],
  offered: readonly Listed[],
  all: readonly Listed[],
): ProviderCard[] {
  const modelsIn = (lists: readonly Listed[], id: string): number =>
    lists.find(({ providerId }) => providerId === id)?.models.length ?? 0;
  return profiles.map((profile) => {
    const { id } = profile;
    const { label = id, blurb = '' } = [...KEY_PROVIDERS, ...OTHERS].find((known) => known.id === id) ?? {};
    return { ...profile, label, blurb, offered: modelsIn(offered, id), models: modelsIn(all, id) };
  });
}

/** Where the provider's key comes from, and how much of it is offered. A locked keychain may hold one. */
export function sourceLine(card: ProviderCard, locked = false): string {
  const { configured, offered, models } = card;
  if (locked && !configured && !card.account) return 'The keychain is locked.';
  return sourceOf(card) + (configured && models > 0 ? ` · ${offered} of ${models} models offered` : '');
}

function sourceOf({ id, account, configured, source, envVar }: ProviderCard): string {
  if (account) return configured ? 'Paid for by your account.' : 'Sign in to use it.';
  if (source === 'env') return `From the ${envVar} environment variable.`;
  if (source === 'keychain') return 'In the system keychain.';
  if (source === 'session') return 'Kept until the app closes.';
  if (id === 'custom' && configured) return 'Works without a key, unless the server wants one.';
  return id === 'custom' ? 'Point this at any OpenAI-compatible endpoint.' : 'No key yet.';
}
