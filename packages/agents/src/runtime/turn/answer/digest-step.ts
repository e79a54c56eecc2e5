/*
 * Decides after a turn whether the stored conversation has to be compacted, and has a model write
 * the digest. needsDigest measures what was stored since the last digest against the turn's
 * budget; digestThread passes the thread to compactThread and puts the cost on the turn's own
 * meter. Its result says whether a digest was written, and a failed attempt ends as a warning and
 * a mark in the thread's meta instead of a throw.
 */
import type { LanguageModel } from 'ai';
import { decideDigest, digestGuards, projectedInputTokens, transcriptCharsOf } from '../../../context/budget.ts';
import { compactThread } from '../../../context/digest.ts';
import { failureSentence } from '../../../models/failures/failure-sentence.ts';
import { waitingCalls } from '../../calls/waiting-calls.ts';
import { modelMessagesOf } from '../../model/request-messages.ts';
import { countingPrompts } from '../../model/watched-model.ts';
import { markRunBudgetStop } from '../../run/usage.ts';
import { coordinates, type Turn } from '../turn-state.ts';

/** After a turn that had to leave old tool calls out: whether the conversation is still too long without them. */
export async function needsDigest(turn: Turn): Promise<boolean> {
  const { identity, params, meter, budget } = turn;
  if (coordinates(turn)) return false;
  const stored = await params.store.readMessagesSinceDigest(identity.threadId);
  // A digest would bury the open question, so a thread that waits for an answer is left as it is.
  if (waitingCalls(stored).length > 0) return false;
  const prunedTokens = projectedInputTokens({
    lastRunInputTokens: meter.lastRequestInput,
    transcriptChars: transcriptCharsOf(stored),
    newMessageChars: 0,
  });
  return decideDigest({ prunedTokens, budget, ...digestGuards(identity.meta) });
}

/** Writes a digest at the run's cost. A failure costs the run nothing but a warning. */
export async function digestThread(turn: Turn, model: LanguageModel, when: string): Promise<boolean> {
  const { identity, params, setup, run, meter, caps } = turn;
  const { threadId, modelRef, info, meta } = identity;
  try {
    const { usage } = await compactThread({
      store: params.store,
      threadId,
      model: countingPrompts(model, (chars) => meter.addDigestRequest(chars)),
      modelRef,
      contextWindow: info?.contextWindow,
      headers: turn.headers,
      signal: setup.signal,
      toModelMessages: (stored) => modelMessagesOf(setup.files, stored),
    });
    meter.addDigest(usage);
  } catch (error) {
    // An abort is no failure of the digest, so it leaves neither warning nor mark.
    if (setup.signal.aborted) return false;
    (run.warnings ??= []).push(
      `Could not compact this conversation ${when}: ${failureSentence(error, params.registry)}`,
    );
    await params.store.patchMeta(threadId, { digestFailedAtRun: meta?.runCount ?? 0 }).catch((failure: unknown) => {
      console.warn('a failed digest could not be noted', failure);
    });
    return false;
  }
  // The digest counts against the run's cap: a run that had succeeded can still end as stopped
  // here, while any other status is kept. The digest is written by then, so the result stays true.
  if (meter.price() >= caps.budgetUsd) {
    markRunBudgetStop(run, caps.budgetUsd);
    if (run.status === 'succeeded') run.status = 'stopped';
  }
  return true;
}
