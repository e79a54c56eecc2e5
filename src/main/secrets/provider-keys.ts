import type { SecretsVault } from './vault.ts';

export interface ProviderProfile {
  readonly id: string;
  /** Where the environment may bring a key, which then comes before any stored one. */
  readonly envVar?: string;
  /** Paid and signed in to by the account, without a key. */
  readonly account?: true;
}

export const PROFILE_ENV: readonly ProviderProfile[] = [
  { id: 'corvelane', account: true },
  { id: 'anthropic', envVar: 'ANTHROPIC_API_KEY' },
  { id: 'openai', envVar: 'OPENAI_API_KEY' },
  { id: 'google', envVar: 'GOOGLE_GENERATIVE_AI_API_KEY' },
  { id: 'mistral', envVar: 'MISTRAL_API_KEY' },
  { id: 'custom' },
];

type FoundKey = ReturnType<SecretsVault['saved']> | { key: string; source: 'env' };

export function readSecret(vault: SecretsVault, profileId: string): FoundKey {
  const { envVar } = PROFILE_ENV.find(({ id }) => id === profileId) ?? {};
  const key = envVar && process.env[envVar];
  return key ? { key, source: 'env' } : vault.saved(profileId);
}

/** The keys of all profiles that have one. */
export function providerKeys(vault: SecretsVault): Record<string, string> {
  const found = PROFILE_ENV.map(({ id }) => [id, readSecret(vault, id).key] as const);
  return Object.fromEntries(found.filter((entry): entry is [string, string] => entry[1] !== null));
}
