// The person's answer to an offer to set up an agent or a skill. It is a message of its own, like every decision.
import {
  isObject,
  OFFER_NOT_FOUND,
  OFFER_NOT_OPEN,
  RpcError,
  type Actor,
  type MessageMetadata,
  type ThreadMessage,
} from '@corvelane/protocol';
import {
  OFFER_AGENT_TOOL,
  OFFER_SKILL_TOOL,
  OfferKind,
  offersOf,
  type OfferAnswer,
  type OpenOffer,
} from '@corvelane/protocol/model/threads/offers';
import { withThreadLock } from '../threads/lock.ts';
import { storedToolName } from '../threads/messages/messages.ts';
import type { ThreadStore } from '../threads/store.ts';

/**
 * The id is spread last, so no metadata field of that name can replace the message's own id.
 */
export const openOfferIn = (messages: readonly ThreadMessage[]): OpenOffer | null =>
  offersOf(messages.map(({ id, metadata }) => ({ ...metadata, id }))).open;

const OFFERING: ReadonlySet<string | null> = new Set([OFFER_AGENT_TOOL, OFFER_SKILL_TOOL]);

/** What a message offers. An offer that was refused answered with a sentence, and is none. */
function offerKindOf({ role, parts }: Pick<ThreadMessage, 'role' | 'parts'>): OfferKind | undefined {
  // Messages the application writes carry the role user, so notes about an offer never count as
  // one.
  if (role !== 'assistant') return undefined;
  const kinds = parts.flatMap((part) => {
    const output = isObject(part) && OFFERING.has(storedToolName(part)) ? part['output'] : undefined;
    // A part of another tool, or a refusal in words, fails the parse and yields an empty array,
    // which flatMap drops.
    return OfferKind.safeParse(isObject(output) ? output['kind'] : undefined).data ?? [];
  });
  // Where one message holds several offers, the first valid one names the kind.
  return kinds[0];
}

/** Notes on each message that makes an offer that it does. */
export const markOffers = (messages: readonly ThreadMessage[]): ThreadMessage[] =>
  messages.map((message) => {
    const offerOf = offerKindOf(message);
    return offerOf ? { ...message, metadata: { ...message.metadata, offerOf } } : message;
  });

interface Answered {
  readonly messageId: string;
  readonly by: Actor;
  readonly now?: () => Date;
}

export const resolveOffer = (
  store: ThreadStore,
  threadId: string,
  { messageId, answer, ...by }: Answered & { answer: OfferAnswer },
): Promise<OfferKind> =>
  withThreadLock(threadId, async () => {
    // Reading inside the lock keeps the check and the note under one hold, so an answer cannot be
    // judged by a transcript read before it.
    const open = openOfferIn(await store.readMessages(threadId));
    // With no open offer the left side is undefined, which equals no message id, so an answered
    // offer and an unknown one end in the same error.
    if (open?.messageId !== messageId) throw new RpcError('That offer is no longer waiting.', OFFER_NOT_OPEN);
    const text =
      answer === 'yes'
        ? `opened the ${open.kind} page with this draft. Nothing is created until they save it.`
        : `decided not to set this up as ${open.kind === 'agent' ? 'an agent' : 'a skill'}.`;
    // For message m1 a yes gets the id offer-yes-m1. The metadata carries the decision; the text
    // is for reading.
    await note(store, threadId, `offer-${answer}-${messageId}`, text, by, {
      offerResolved: messageId,
      offerAnswer: answer,
    });
    return open.kind;
  });

export const noteOfferCreated = (
  store: ThreadStore,
  threadId: string,
  { messageId, path, ...by }: Answered & { path: string },
): Promise<void> =>
  withThreadLock(threadId, async () => {
    // Needs the offerOf mark that markOffers sets. The offer may be answered already, since the
    // draft is saved after the yes.
    const made = (await store.readMessages(threadId)).some(({ id, metadata }) => id === messageId && metadata?.offerOf);
    if (!made) throw new RpcError('That offer is not in this conversation.', OFFER_NOT_FOUND);
    await note(store, threadId, `offer-created-${messageId}`, `saved it as ${path}.`, by, { offerCreated: messageId });
  });

async function note(
  store: ThreadStore,
  threadId: string,
  id: string,
  text: string,
  { by, now = () => new Date() }: Omit<Answered, 'messageId'>,
  metadata: MessageMetadata,
): Promise<void> {
  // The text opens with who acted, by display name or else by id, as in "You decided not to set
  // this up as a skill."
  await store.appendMessage(threadId, {
    id,
    role: 'user',
    parts: [{ type: 'text', text: `${by.displayName ?? by.id} ${text}` }],
    metadata: { at: now().toISOString(), ...metadata },
  });
}
