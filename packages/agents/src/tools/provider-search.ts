// The web search that a model's own provider runs. Its results reach the model without passing through here.
import { anthropic } from '@ai-sdk/anthropic';
import { google } from '@ai-sdk/google';
import { openai } from '@ai-sdk/openai';
import { ownEntry } from '@corvelane/protocol';
import type { ToolSet } from 'ai';
import { gatewayVendor } from '../models/lists/gateway-models.ts';
import type { ToolSetOptions } from '../runtime/calls/tool-set-options.ts';

/** These models take either the provider's search or our tools, and with both they would lose ours. */
const SEARCHES_ALONE = /^gemini-[12]\./;

export function providerSearchTools({ profile, model }: Pick<ToolSetOptions, 'profile' | 'model'>): ToolSet {
  const vendor = profile?.sdk === 'corvelane' ? gatewayVendor(model) : profile?.sdk;
  return vendor === 'google' && SEARCHES_ALONE.test(model.id) ? {} : searchToolsOfVendor(vendor);
}

// The library types the tools of its providers apart from all others, and takes both.
const SEARCHES: Readonly<Record<string, () => object>> = {
  anthropic: () => ({ web_search: anthropic.tools.webSearch_20260209() }),
  google: () => ({ google_search: google.tools.googleSearch({}) }),
  openai: () => ({ web_search: openai.tools.webSearch() }),
};

const searchToolsOfVendor = (vendor = ''): ToolSet => (ownEntry(SEARCHES, vendor)?.() ?? {}) as ToolSet;
