import type { CachedToolDefinition } from '@corvelane/protocol';
import { estimateTokens } from '@corvelane/protocol/util/tokens';
import { boundServerText } from '../prompt/server-text.ts';
import { slugsOf } from '../turn-connectors.ts';
import { prefixedToolName } from './tool-names.ts';

/** With these, properties may be named further down. */
const COMBINING = ['allOf', 'anyOf', 'oneOf', '$ref', 'patternProperties', 'if'];

/** The schema as models are sent it, which takes no more than what the server names. */
export function normalizedInputSchema({ inputSchema }: CachedToolDefinition): Record<string, unknown> {
  const { $schema: _, properties = {}, ...schema } = inputSchema ?? {};
  const namesAll = !COMBINING.some((key) => key in schema);
  return { type: 'object', ...schema, properties, ...(namesAll && { additionalProperties: false }) };
}

/** A tool as a model is sent it. */
const wireToolEntry = (slug: string, definition: CachedToolDefinition) => ({
  type: 'function',
  name: prefixedToolName(slug, definition.name),
  ...(definition.description && { description: boundServerText(definition.description) }),
  inputSchema: normalizedInputSchema(definition),
});

/** What each tool costs in every request that has it, by the server's name for it. */
export function toolTokens(
  connector: { id: string; name: string },
  tools: readonly CachedToolDefinition[],
): Record<string, number> {
  const slug = slugsOf([connector]).get(connector.id)!;
  return Object.fromEntries(
    tools.map((tool) => [tool.name, estimateTokens(JSON.stringify(wireToolEntry(slug, tool)))]),
  );
}
