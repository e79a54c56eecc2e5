/*
 * Runs an attempt at the turn's answer and turns its failure into an outcome. The kind of the
 * error decides: a conversation too long for the model is digested and tried once more, and
 * whatever is not rescued that way ends as cancelled, deferred or failed. That outcome is left on
 * the shared `run` and in the returned `Answer`, so callers read it there and do not catch the
 * attempt's error.
 */
import type { RunErrorKind } from '@corvelane/protocol';
import type { LanguageModel } from 'ai';
import { classifyLoopError } from '../../../models/failures/classify-error.ts';
import { failureSentence } from '../../../models/failures/failure-sentence.ts';
import { releaseClaims } from '../../calls/claims.ts';
import { wasTakenOver } from '../taken-over.ts';
import type { Turn } from '../turn-state.ts';
import { runAttempt } from './attempt.ts';
import { digestThread, needsDigest } from './digest-step.ts';

interface Answer {
  readonly responseText: string;
  readonly deferred?: RunErrorKind;
}

/** Gets the model's answer, with a second try on a shorter conversation when the first was too long for it. */
export async function answer(turn: Turn, pruning: boolean): Promise<Answer> {
  const { params, identity, setup } = turn;
  let model: LanguageModel | undefined;
  let responseText: string;
  try {
    model = params.model ?? (await params.registry.languageModel(identity.modelRef));
    responseText = await runAttempt(turn, model, pruning);
  } catch (error) {
    // An abort is settled before the error is looked at, which also rules out the second try.
    // `endFailed` checks the signal again and records a cancelled run, not this kind.
    const kind = setup.signal.aborted ? 'timeout' : classifyLoopError(error, setup.profile?.id);
    // `model` is still undefined when the registry itself threw, and there is nothing to try again
    // with then.
    const retried = kind === 'context_exceeded' && model && (await answerAfterDigest(turn, model));
    return retried || endFailed(turn, error, kind);
  }
  if (pruning && (await needsDigest(turn))) await digestThread(turn, model, 'after the turn');
  return { responseText };
}

async function answerAfterDigest(turn: Turn, model: LanguageModel): Promise<Answer | undefined> {
  // The answers belong to calls that a digest would bury.
  if (turn.setup.decisions.length > 0) return undefined;
  if (!(await digestThread(turn, model, 'after it overflowed the model context'))) return undefined;
  try {
    return { responseText: await runAttempt(turn, model, true) };
  } catch {
    // The first failure says more.
    return undefined;
  }
}

async function endFailed(turn: Turn, error: unknown, kind: RunErrorKind): Promise<Answer> {
  const { params, identity, setup, run, meter } = turn;
  meter.price();
  // The next attempt of a run that waits says it anew.
  const waits = !setup.signal.aborted && params.deferOn?.(kind);
  // A deferred run skips this, and so does one that was taken over.
  if (!waits && !wasTakenOver(setup.signal)) await params.store.keepUnfinished(run);
  await releaseClaims(params.store, identity, turn.begunCalls);
  // Comes before the other outcomes, so an aborted run carries no error kind or message.
  if (setup.signal.aborted) {
    run.status = 'cancelled';
    return { responseText: '' };
  }
  // The status stays as it was, since the run is not over.
  if (waits) return { responseText: '', deferred: kind };
  run.status = 'failed';
  run.errorKind = kind;
  run.errorMessage = failureSentence(error, params.registry);
  return { responseText: '' };
}
