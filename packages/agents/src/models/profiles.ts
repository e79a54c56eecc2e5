// The providers that the application can use, and what each needs to be usable.
import { ownEntry, type CloudCredential } from '@corvelane/protocol';
import { GATEWAY_PROVIDER_ID, type ModelInfo } from '@corvelane/protocol/model/agents/models';
import { recommendedFor } from './lists/catalog.ts';

export type ProviderSdk = 'anthropic' | 'openai' | 'google' | 'mistral' | 'openai-compatible' | 'corvelane';

export interface ProviderProfile {
  readonly id: string;
  readonly label: string;
  readonly sdk: ProviderSdk;
  /** The person's own key, the account they are signed in with, or nothing. */
  readonly credential: { kind: 'byok'; profileId: string } | { kind: 'account' } | { kind: 'none' };
  /** Where the shell looks for the key before it looks among the stored ones. */
  readonly envVar?: string;
  /** "discover": the endpoint is asked. */
  readonly models: readonly ModelInfo[] | 'discover';
  readonly defaultModel?: string;
  readonly baseUrl?: string;
  readonly headers?: Readonly<Record<string, string>>;
}

const withOwnKey = (
  id: 'anthropic' | 'openai' | 'google' | 'mistral',
  facts: { label: string; envVar: string; defaultModel: string },
): ProviderProfile => ({
  id,
  sdk: id,
  credential: { kind: 'byok', profileId: id },
  models: recommendedFor(id),
  ...facts,
});

export const BUILTIN_PROFILES: readonly ProviderProfile[] = [
  withOwnKey('anthropic', { label: 'Anthropic', envVar: 'ANTHROPIC_API_KEY', defaultModel: 'claude-sonnet-5-5' }),
  withOwnKey('openai', { label: 'OpenAI', envVar: 'OPENAI_API_KEY', defaultModel: 'gpt-6-luna' }),
  withOwnKey('google', {
    label: 'Google',
    envVar: 'GOOGLE_GENERATIVE_AI_API_KEY',
    defaultModel: 'gemini-4-hydrogen',
  }),
  withOwnKey('mistral', { label: 'Mistral', envVar: 'MISTRAL_API_KEY', defaultModel: 'mistral-medium-latest' }),
  {
    id: 'custom',
    label: 'Custom endpoint',
    sdk: 'openai-compatible',
    credential: { kind: 'byok', profileId: 'custom' },
    models: 'discover',
  },
];

export const CORVELANE_PROFILE: ProviderProfile = {
  id: GATEWAY_PROVIDER_ID,
  label: 'Corvelane AI',
  sdk: 'corvelane',
  credential: { kind: 'account' },
  models: 'discover',
  defaultModel: 'auto',
};

function gatewayProfile(address?: string): ProviderProfile | undefined {
  const baseUrl = address?.trim();
  return baseUrl ? { ...CORVELANE_PROFILE, baseUrl } : undefined;
}

/** The account's gateway stands first while there is one. */
export function profilesFor({ gatewayUrl }: { gatewayUrl?: string } = {}): readonly ProviderProfile[] {
  const gateway = gatewayProfile(gatewayUrl);
  return gateway ? [gateway, ...BUILTIN_PROFILES] : BUILTIN_PROFILES;
}

export const profileById = (profiles: readonly ProviderProfile[], id: string): ProviderProfile | null =>
  profiles.find((profile) => profile.id === id) ?? null;

export interface ProviderAccess {
  /** The person's keys and addresses by provider id. */
  readonly keys: Readonly<Record<string, string>>;
  readonly baseUrls?: Readonly<Record<string, string>>;
  readonly account?: CloudCredential | null;
}

/** The person's address for a provider wins. The account's credential goes nowhere but to its own gateway. */
export const baseUrlOf = (profile: ProviderProfile, { baseUrls = {} }: ProviderAccess): string | undefined =>
  (profile.credential.kind === 'account' ? undefined : ownEntry(baseUrls, profile.id)) || profile.baseUrl;

export function profileIsReady(profile: ProviderProfile, access: ProviderAccess): boolean {
  // Servers on the person's own computer rarely want a key.
  if (profile.sdk === 'openai-compatible') return Boolean(baseUrlOf(profile, access));
  const { credential } = profile;
  if (credential.kind === 'byok') return Boolean(ownEntry(access.keys, credential.profileId));
  return credential.kind === 'none' || Boolean(access.account);
}
