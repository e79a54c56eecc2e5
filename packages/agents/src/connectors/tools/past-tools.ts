import type { ThreadMessage } from '@corvelane/protocol';
import { splitPrefixedToolName } from '@corvelane/protocol/model/connectors/connector-tool-names';
import type { ToolSet } from 'ai';
import { storedToolName } from '../../threads/messages/messages.ts';
import { answerForModel } from './tool-result.ts';

/**
 * The connector tools that a conversation used, for those that it has no more. Without them a model would be sent all
 * that they once answered as it was stored, pictures as letters.
 */
export function pastConnectorTools(messages: readonly ThreadMessage[]): ToolSet {
  const names = new Set(messages.flatMap(({ parts }) => parts.map((part) => storedToolName(part) ?? '')));
  const ofConnectors = [...names].filter((name) => splitPrefixedToolName(name) !== null);
  const past = { toModelOutput: ({ output }: { output: unknown }) => answerForModel(false)(output) };
  return Object.fromEntries(ofConnectors.map((name) => [name, past])) as unknown as ToolSet;
}
