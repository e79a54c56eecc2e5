// What a person's word makes of an occurrence. Each answers the new record, or refuses.
import {
  type Actor,
  type Occurrence,
  OCCURRENCE_NOT_ASKING,
  OCCURRENCE_NOT_AWAITING_PERSON,
  OCCURRENCE_NOT_CANCELLABLE,
  OCCURRENCE_NOT_FAILED,
  OCCURRENCE_NOT_IN_REVIEW,
  OCCURRENCE_STEP_HAS_NO_RUN,
  RpcError,
  type ThreadMessage,
} from '@corvelane/protocol';
import { currentStep, withRun, withStep } from './steps.ts';

/**
 * Approve and changes let the occurrence go on, while stop ends it whatever steps are left.
 */
type Verdict = 'approve' | 'changes' | 'stop';

/**
 * The current step is the first one not done, so an occurrence with no steps, or with all of them
 * done, is refused as well.
 */
export function mustBeInReview(occurrence: Occurrence): void {
  if (currentStep(occurrence)?.state === 'review') return;
  throw new RpcError('this occurrence is not waiting for a review', OCCURRENCE_NOT_IN_REVIEW);
}

/**
 * Approving marks the step done, which by itself makes the following step current. Asking for
 * changes sets the same step back to running with its old runs, so applyChangesRun has to add a
 * new one: nextMove judges a running step by its last run.
 */
function applyVerdict(occurrence: Occurrence, verdict: Verdict): Occurrence {
  mustBeInReview(occurrence);
  // The step itself stays in review; only the occurrence's status tells that it was stopped.
  if (verdict === 'stop') return { ...occurrence, status: 'cancelled' };
  return withStep(occurrence, { state: verdict === 'approve' ? 'done' : 'running' }, 'running');
}

/**
 * Only stop gets an end time, since the other two verdicts leave the occurrence running.
 */
export function applyVerdictAt(occurrence: Occurrence, verdict: Verdict, now: string): Occurrence {
  const judged = applyVerdict(occurrence, verdict);
  return verdict === 'stop' ? { ...judged, endedAt: now } : judged;
}

export function applyManualTick(occurrence: Occurrence, tickedBy: Actor): Occurrence {
  if (currentStep(occurrence)?.state !== 'awaiting-person') {
    throw new RpcError('this occurrence is not waiting for a person', OCCURRENCE_NOT_AWAITING_PERSON);
  }
  return withStep(occurrence, { state: 'done', tickedBy }, 'running');
}

/**
 * Adding the run also sets the step back to running, so askingRunOf no longer finds a question on
 * it.
 */
export function applyAnswerRun(occurrence: Occurrence, runId: string): Occurrence {
  if (currentStep(occurrence)?.state !== 'question') {
    throw new RpcError('this occurrence is not waiting for an answer', OCCURRENCE_NOT_ASKING);
  }
  return withRun(occurrence, runId);
}

export function applyRetry(occurrence: Occurrence): Occurrence {
  const refuse = (sentence: string): never => {
    throw new RpcError(sentence, OCCURRENCE_NOT_FAILED);
  };
  if (occurrence.status !== 'failed') refuse('only a failed occurrence can be retried');
  // withStep changes whichever step is current, so without this check a step that never failed
  // could be reset.
  if (currentStep(occurrence)?.state !== 'failed') refuse('this occurrence has no failed step to retry');
  // Pending rather than running, so that nextMove decides afresh whether to start a run or to
  // park. The earlier run ids stay on the step.
  const again = withStep(occurrence, { state: 'pending' }, 'running');
  // withStep has made a new object, so these deletions do not touch the record that was passed in.
  delete again.endedAt;
  delete again.note;
  return again;
}

/**
 * A running occurrence is refused here. For a failed one the earlier end time gives way to the
 * time of cancelling.
 */
export function applyCancel(occurrence: Occurrence, now: string): Occurrence {
  if (occurrence.status !== 'failed' && occurrence.status !== 'waiting') {
    throw new RpcError('only a failed or waiting occurrence can be cancelled', OCCURRENCE_NOT_CANCELLABLE);
  }
  return { ...occurrence, status: 'cancelled', endedAt: now };
}

export const noRunToContinue = (): RpcError =>
  new RpcError('the step has no run to continue', OCCURRENCE_STEP_HAS_NO_RUN);

export function applyChangesRun(occurrence: Occurrence, runId: string): Occurrence {
  // With no current step withRun would change no step and still set the status to running.
  if (!currentStep(occurrence)) throw noRunToContinue();
  return withRun(occurrence, runId);
}

/**
 * The closing dash keeps one id from matching a longer one: the prefix for occ_1 does not fit a
 * note of occ_10.
 */
const noteIds = (occurrenceId: string): string => `verdict-${occurrenceId}-`;
export const isVerdictNote = ({ id }: ThreadMessage, occurrenceId: string): boolean =>
  id.startsWith(noteIds(occurrenceId));

/** What the person wants changed, as they said it in the step's conversation. */
export const verdictNoteMessage = (occurrenceId: string, note: string, at: string): ThreadMessage => ({
  id: noteIds(occurrenceId) + at,
  role: 'user',
  parts: [{ type: 'text', text: note }],
  metadata: { at },
});
