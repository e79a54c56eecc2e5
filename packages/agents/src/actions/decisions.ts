// How the person's answers reach the turn that goes on with them.
import type { ThreadMessage } from '@corvelane/protocol';
import { waitingCalls } from '../runtime/calls/waiting-calls.ts';
import type { ApprovalDecision } from '../runtime/turn/turn-params.ts';
import type { ThreadStore } from '../threads/store.ts';
import { actionsIn, READ_URL_TOOL } from './derive.ts';

const DISMISSED = 'A person dismissed this question.';

/** Null for a question that does not wait. */
export function answerDecision(
  messages: readonly ThreadMessage[],
  { id, answer, allowForChat }: { id: string; answer: string; allowForChat?: boolean | undefined },
): ApprovalDecision | null {
  const question = actionsIn(messages).questions.find((open) => open.id === id);
  if (!question) return null;
  const { toolCallId } = question;
  const asksForPage = waitingCalls(messages).some((call) => call.id === id && call.toolName === READ_URL_TOOL);
  // Approving is for good here, so no other word may be taken for a yes.
  if (asksForPage && answer.trim().toLowerCase() !== 'yes') {
    return { id, approved: false, toolCallId, answer, reason: answer.trim() || DISMISSED };
  }
  return { id, approved: true, toolCallId, answer, ...(allowForChat !== undefined && { allowForChat }) };
}

/** Leaves out questions that do not wait. */
export async function pendingDecisions(
  store: ThreadStore,
  threadId: string,
  approve: readonly string[],
  reject: readonly string[],
): Promise<ApprovalDecision[]> {
  const { questions } = actionsIn(await store.readMessages(threadId));
  const decide = (id: string, approved: boolean): ApprovalDecision[] => {
    const question = questions.find((open) => open.id === id);
    if (!question) return [];
    const { toolCallId } = question;
    return [{ id, approved, toolCallId, ...(!approved && { reason: DISMISSED, answer: DISMISSED }) }];
  };
  return [...approve.flatMap((id) => decide(id, true)), ...reject.flatMap((id) => decide(id, false))];
}
