/*
 * Turns follow-ups that have come due into messages in their conversations, then gets each
 * conversation a turn to read them. Timers are taken one after another, and a failure is logged so
 * that the rest still get their try. A timer is removed only once its case is settled; one that is
 * put off comes up again at the next call.
 */
import { busy } from '@corvelane/agents/actions/reports';
import { isThreadHeld, withThreadLock } from '@corvelane/agents/threads/lock';
import { followUpDelivered, followUpMessage } from '@corvelane/agents/threads/messages/follow-up-messages';
import type { FollowUp } from '@corvelane/protocol';
import { inBackground } from '../../background.ts';
import type { FollowUpDelivery, SchedulerState } from '../state.ts';
import { wake } from './waking.ts';

/** Those that came due, in the order in which they were set for. */
export async function deliverFollowUps(state: SchedulerState): Promise<void> {
  const { followUps, clock } = state;
  for (const followUp of followUps?.timers.due(new Date(clock.now())) ?? []) {
    await deliver(state, followUps!, followUp).catch((error: unknown) =>
      console.error(`conversation ${followUp.threadId} could not be woken as its agent wished`, error),
    );
  }
}

async function deliver(state: SchedulerState, { timers }: FollowUpDelivery, followUp: FollowUp): Promise<void> {
  const { orchestrator, projects, events, clock, waking } = state;
  const { store } = orchestrator;
  const { id, threadId, projectId } = followUp;
  if (projectId !== undefined) {
    if (projects && (await projects.followUp(followUp)) !== 'busy') await timers.remove(id);
    return;
  }
  if (!(await store.readMeta(threadId))) return timers.remove(id);
  // Returning with the timer still in the list puts the delivery off.
  if (waking.has(threadId) || (await busy(store, threadId)) || isThreadHeld(threadId)) return;
  await withThreadLock(threadId, async () => {
    // An earlier try may have appended the message without its turn beginning. Then only the
    // append is skipped, and the wake below still runs.
    if (followUpDelivered(await store.readMessages(threadId), id)) return;
    await store.appendMessage(threadId, followUpMessage(followUp, new Date(clock.now()), false));
    events.emit({ type: 'thread.changed', threadId });
  });
  // It stays in the list until its turn has begun, so that no crash in between leaves the message unread.
  const read = wake(state, threadId).then((begun) => (begun ? timers.remove(id) : undefined));
  inBackground(read, `conversation ${threadId} could not be woken`);
}
