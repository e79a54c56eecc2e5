import type { SystemModelMessage } from 'ai';
import type { WireFamily } from './language-models.ts';

/** Ends what the provider keeps of a prompt for the next request. */
export const ANTHROPIC_CACHE_BREAKPOINT = { anthropic: { cacheControl: { type: 'ephemeral' } } } as const;

export const cacheableInstructions = (family: WireFamily, text: string): string | SystemModelMessage =>
  family === 'anthropic' ? { role: 'system', content: text, providerOptions: ANTHROPIC_CACHE_BREAKPOINT } : text;
