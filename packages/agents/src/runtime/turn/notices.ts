// Sentences that a turn adds after the person's message. They are sent, never stored.
import type { ThreadMessage } from '@corvelane/protocol';
import { skipSentence, toolPrefix } from '../../connectors/turn-connectors.ts';
import { storedToolName } from '../../threads/messages/messages.ts';
import { foldersPhrase } from '../../tools/reach/refusals.ts';

const OFF_CONNECTOR_NOTICE = 'Some tools used earlier in this conversation are switched off right now.';
const UNKNOWN_CONNECTOR_NAME = 'A connector';

export const scopeSentence = (folders: readonly string[] | undefined): string =>
  folders ? `This conversation is limited to ${foldersPhrase(folders)}.` : '';

/** For connectors that are switched off now and were used before. */
export function offConnectorNotice(history: readonly ThreadMessage[], slugsOff: readonly string[]): string {
  if (slugsOff.length === 0) return '';
  const used = history.some(({ parts }) =>
    parts.some((part) => slugsOff.some((slug) => storedToolName(part)?.startsWith(toolPrefix(slug)))),
  );
  return used ? OFF_CONNECTOR_NOTICE : '';
}

/** For connectors that the conversation began with and its agent has no more. */
export const goneConnectorNotices = (
  frozenIds: readonly string[],
  grantedIds: ReadonlySet<string>,
  names: ReadonlyMap<string, string> = new Map(),
): string[] =>
  frozenIds
    .filter((id) => !grantedIds.has(id))
    .map((id) => skipSentence(names.get(id) ?? UNKNOWN_CONNECTOR_NAME, 'not connected on this computer'));
