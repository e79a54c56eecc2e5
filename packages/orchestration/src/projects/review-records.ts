import type { ThreadStore } from '@corvelane/agents';
import { finalTextOf } from '@corvelane/agents/actions/reports';
import type { AgentRun } from '@corvelane/protocol';
import type { Conversation } from './conversations.ts';

/** A run of a thread is looked at twice at most. */
export const REVIEW_ATTEMPTS = 2;

/** What came of the review of a thread's run. */
type Review = { readonly kind: 'none' | 'running' } | { readonly kind: 'done'; readonly line: string | null };

export const reviewFailed = (reason = 'no reason was recorded'): string => `The review failed: ${reason}.`;

/** The conversation that reviews a run. A second attempt goes on in the first one's. */
export const reviewConversation = (
  conversations: readonly Conversation[],
  { threadId, id }: Pick<AgentRun, 'threadId' | 'id'>,
): Conversation | undefined =>
  conversations.findLast(({ meta }) => meta.reviewOf === threadId && meta.reviewOfRun === id);

export async function reviewOfRun(
  threads: ThreadStore,
  conversations: readonly Conversation[],
  run: Pick<AgentRun, 'threadId' | 'id'>,
): Promise<Review> {
  const review = reviewConversation(conversations, run);
  const last = review?.runs.at(-1);
  if (!last) return { kind: 'none' };
  if (last.status === 'running') return { kind: 'running' };
  if (last.status === 'succeeded') {
    return { kind: 'done', line: (await threads.fromTranscript(review!.meta.id, finalTextOf)) || null };
  }
  if (review!.runs.length < REVIEW_ATTEMPTS) return { kind: 'none' };
  return { kind: 'done', line: reviewFailed(last.errorMessage) };
}
