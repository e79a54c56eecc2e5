// What a turn sends of its conversation.
import type { ThreadMessage } from '@corvelane/protocol';
import { convertToModelMessages, type ModelMessage, type ToolSet, type UserModelMessage } from 'ai';
import { pastConnectorTools } from '../../connectors/tools/past-tools.ts';
import { coordinatorWindowTokens } from '../../context/budget.ts';
import { tailMessageCount } from '../../context/tail.ts';
import { withOutcomes } from '../../threads/messages/claims.ts';
import {
  notesForUnanswered,
  toUIMessages,
  withCallableNames,
  withModelPrefaces,
} from '../../threads/messages/messages.ts';
import { resolveFileParts } from '../attachments/resolve.ts';
import type { FileSource } from '../attachments/turn-file.ts';
import { goneConnectorNotices, offConnectorNotice, scopeSentence } from '../turn/notices.ts';
import type { ApprovalDecision } from '../turn/turn-params.ts';
import { coordinates, type Turn } from '../turn/turn-state.ts';

/** Stands before a conversation that is shown from its middle on, since some models insist that a person begins. */
const OPENER: UserModelMessage = { role: 'user', content: '[Earlier messages are not shown.]' };
/** Some models refuse to go on from their own words. */
export const GO_ON_TEXT = 'Go on from where you stopped.';
const GO_ON: UserModelMessage = { role: 'user', content: GO_ON_TEXT };

/**
 * Compares by identity, not by text: the list must hold the OPENER object itself, as a copy would
 * not be recognised. The model loop relies on this when it sorts the sizes of the first two
 * messages.
 */
export const opensWith = (messages: readonly ModelMessage[]): boolean => messages[0] === OPENER;

export async function requestMessages(
  turn: Turn,
  prior: readonly ThreadMessage[],
  tools: ToolSet,
): Promise<ModelMessage[]> {
  const { message, setup } = turn;
  const all = await modelMessagesOf(setup.files, message ? [...prior, message] : prior, tools);
  // Only a coordinating turn is cut to a tail. Otherwise shown is the same array as all, and the
  // pushes below change both.
  const shown = coordinates(turn) ? all.slice(-tailMessageCount(all, coordinatorWindowTokens(turn.budget))) : all;
  // Decisions end the list with a tool message, so GO_ON is needed only without them, when the
  // assistant spoke last.
  if (setup.decisions.length > 0) shown.push(approvalResponseMessage(setup.decisions));
  else if (shown.at(-1)?.role === 'assistant') shown.push(GO_ON);
  const last = shown.at(-1);
  // The frame and the notices go around a closing user message, GO_ON included. After decisions
  // the last message is a tool's, and the turn goes out without them. The stored text is not
  // touched, since with() makes a new array.
  const asked = last?.role === 'user' ? shown.with(-1, framedMessage(turn, last, prior)) : shown;
  const messages = notesForUnanswered(asked);
  // Comes last, because the cut above can leave an assistant message at the front.
  return messages[0]?.role === 'assistant' ? [OPENER, ...messages] : messages;
}

/** Stored calls are not held against today's tools, which may have changed since. */
export async function modelMessagesOf(
  files: FileSource,
  stored: readonly ThreadMessage[],
  tools?: ToolSet,
): Promise<ModelMessage[]> {
  const readable = await resolveFileParts(files, withModelPrefaces(withCallableNames(withOutcomes(stored))));
  // Today's tools are spread last and win over a past connector tool of the same name.
  return convertToModelMessages(await toUIMessages(readable), { tools: { ...pastConnectorTools(stored), ...tools } });
}

function framedMessage(turn: Turn, { content }: UserModelMessage, prior: readonly ThreadMessage[]): UserModelMessage {
  const { open, closing } = turn.framing;
  // An empty text gives no part at all, rather than an empty one.
  const text = (value: string) => (value ? [{ type: 'text' as const, text: value }] : []);
  const said = typeof content === 'string' ? text(content) : content;
  // The closing comes before the notices, with a blank line between them only if both have text.
  const after = [closing, noticesFor(turn, prior).join('\n')].filter(Boolean).join('\n\n');
  return { role: 'user', content: [...text(open), ...said, ...text(after)] };
}

export function noticesFor(
  { params, identity, setup }: Pick<Turn, 'params' | 'identity' | 'setup'>,
  prior: readonly ThreadMessage[],
): string[] {
  const { connectors, connectorTools, switches } = setup;
  const { grants, slugs } = connectors;
  const granted = new Set(grants.map(({ connector }) => connector.id));
  // An id without a known slug falls out here, so the notice gets only connectors that have one.
  const slugsOff = switches.connectorsOff.flatMap((id) => slugs.get(id) ?? []);
  return [
    ...connectorTools.skipped,
    offConnectorNotice(prior, slugsOff),
    ...goneConnectorNotices(identity.meta?.connectorIds ?? [], granted, params.connectors?.names),
    scopeSentence(switches.scopeFolders),
  ].filter(Boolean);
}

/**
 * The approvalId ties each answer to the request it belongs to; an empty reason is left out.
 */
const approvalResponseMessage = (decisions: readonly ApprovalDecision[]): ModelMessage => ({
  role: 'tool',
  content: decisions.map(({ id, approved, reason }) => ({
    type: 'tool-approval-response',
    approvalId: id,
    approved,
    ...(reason && { reason }),
  })),
});
