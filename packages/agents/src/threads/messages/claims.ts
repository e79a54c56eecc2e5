// How an answered call stands in the transcript until its result does.
import { isObject, textField, type ThreadMessage } from '@corvelane/protocol';
import { record, z } from '@corvelane/protocol/util/schema';

const OUTCOME_UNKNOWN = 'The person allowed this, but whether it took effect is not known. Look before you try again.';

/** Names the run that carries the answer out. */
export const Claim = record({ runId: z.string(), approved: z.boolean(), answer: z.string().optional() });
type Claim = z.infer<typeof Claim>;
type Call = Record<string, unknown>;

export type Outcome = { state: 'output-available'; output: unknown } | { state: 'output-error'; errorText: string };

const claimOf = (part: unknown): Claim | undefined =>
  textField(part, 'state') === 'approval-responded' && isObject(part) ? Claim.safeParse(part['claim']).data : undefined;

/** Only asks the person something, which does no harm when it happens again. */
const isQuestion = (part: unknown): boolean => textField(part, 'type') === 'tool-ask_user';

export const callIdOf = (part: unknown): string => textField(part, 'toolCallId') ?? '';

/** Answers the messages themselves where nothing is changed. */
export function mapParts<T extends readonly ThreadMessage[]>(messages: T, change: (part: unknown) => unknown): T {
  const changed = messages.map((message) => {
    const parts = message.parts.map(change);
    return parts.every((part, at) => part === message.parts[at]) ? message : { ...message, parts };
  });
  return changed.every((message, at) => message === messages[at])
    ? messages
    : (changed as readonly ThreadMessage[] as T);
}

export const claimed = (part: unknown, claim: Claim): unknown => {
  if (!isObject(part) || part['state'] !== 'approval-requested') return part;
  const approval = { ...(part['approval'] as object | undefined), approved: claim.approved };
  return { ...part, state: 'approval-responded', approval, claim };
};

function reopened(answered: Call): Call {
  const { claim: _, approval, ...call } = answered;
  const { approved: __, ...asked } = approval as Call;
  return { ...call, approval: asked, state: 'approval-requested' };
}

/** The answered calls of a run as they are stored, by their id. */
export const ownClaims = (messages: readonly ThreadMessage[], runId: string): ReadonlyMap<string, unknown> =>
  new Map(
    messages
      .flatMap(({ parts }) => parts)
      .flatMap((part) => (claimOf(part)?.runId === runId ? [[callIdOf(part), part]] : [])),
  );

/** Puts the stored form back in place of calls that wait. */
export const withClaims = <T extends readonly ThreadMessage[]>(messages: T, claims: ReadonlyMap<string, unknown>): T =>
  mapParts(messages, (part) =>
    textField(part, 'state') === 'approval-requested' ? (claims.get(callIdOf(part)) ?? part) : part,
  );

/** The conversation as the run needs it that carries its answers out: its own calls wait, and no others do. */
export const forRun = (messages: readonly ThreadMessage[], runId: string): readonly ThreadMessage[] =>
  withOutcomes(mapParts(messages, (part) => (claimOf(part)?.runId === runId ? reopened(part as Call) : part)));

/** An answered call that has no result is never carried out later. */
export const withOutcomes = (messages: readonly ThreadMessage[]): readonly ThreadMessage[] =>
  mapParts(messages, (part) => {
    if (textField(part, 'state') !== 'approval-responded') return part;
    const { claim: _, ...call } = part as Call;
    const { approved = true, answer } = claimOf(part) ?? {};
    if (!approved) return { ...call, state: 'output-denied' };
    return isQuestion(part) && answer
      ? { ...call, state: 'output-available', output: answer }
      : { ...call, state: 'output-error', errorText: OUTCOME_UNKNOWN };
  });

/**
 * For a run that failed: what it did not come to waits for the person again, and what it did stays done. `begun` tells what
 * came of its calls; null where nobody knows.
 */
export const released = <T extends readonly ThreadMessage[]>(
  messages: T,
  runId: string,
  begun: (callId: string) => Outcome | null | undefined,
): T =>
  mapParts(messages, (part) => {
    if (claimOf(part)?.runId !== runId) return part;
    const outcome = begun(callIdOf(part));
    if (outcome === undefined || isQuestion(part)) return reopened(part as Call);
    const { claim: _, ...call } = part as Call;
    return outcome ? { ...call, ...outcome } : part;
  });
