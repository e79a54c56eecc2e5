// How a program's turn ended, as its run tells it.
import type { StopReason } from '@agentclientprotocol/sdk';
import type { RunErrorKind } from '@corvelane/protocol';
import { markRunBudgetStop } from '../../runtime/run/usage.ts';
import { classifyExternalError, failureMessage, warnAdapterTail } from '../session/failures.ts';
import type { RefusedEdit } from '../session/permissions.ts';
import type { ExternalTurn } from './turn-state.ts';

/** Ends a turn for a reason that we know ourselves. */
export class TurnFailure extends Error {
  override readonly name = 'TurnFailure';
  /**
   * endAsFailed takes it over as it is, without classifying the error.
   */
  readonly kind: RunErrorKind;
  constructor(kind: RunErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

/** For a turn that the program ended, for whatever reason. */
export function endAsTold(turn: ExternalTurn, stopReason: StopReason): void {
  const { run, setup, spend } = turn;
  // A cancellation counts as the person's only if their signal was aborted; a program that cancels
  // by itself goes on to the branches below. The budget comes before end_turn, so a turn that
  // finished but used up its budget is still 'stopped'.
  if (stopReason === 'cancelled' && setup.signal.aborted) run.status = 'cancelled';
  else if (spend.overBudget) endByBudget(turn);
  else if (stopReason === 'end_turn') run.status = 'succeeded';
  else {
    const kind = kindOf(turn, undefined, stopReason);
    endWith(turn, kind, stopMessage(turn, kind, stopReason));
  }
}

/** For a turn that failed on the program's side or on ours. */
export function endAsFailed(turn: ExternalTurn, error: unknown): void {
  const { run, setup, spend, vendor } = turn;
  // The person's stop wins over whatever error it caused on its way.
  if (setup.signal.aborted) run.status = 'cancelled';
  else if (spend.knownOverBudget) endByBudget(turn);
  else if (error instanceof TurnFailure) endWith(turn, error.kind, error.message);
  else endWith(turn, kindOf(turn, error), failureMessage(vendor, error));
}

function endWith({ run }: ExternalTurn, kind: RunErrorKind, message: string): void {
  // Reaching a step or time limit is a stop; every other kind is a failure. An empty message
  // leaves errorMessage untouched.
  run.status = kind === 'step_limit' || kind === 'timeout' ? 'stopped' : 'failed';
  run.errorKind = kind;
  if (message) run.errorMessage = message;
}

function endByBudget({ run, spend }: ExternalTurn): void {
  run.status = 'stopped';
  markRunBudgetStop(run, spend.budgetUsd);
}

function kindOf(turn: ExternalTurn, error: unknown, stopReason?: StopReason): RunErrorKind {
  const { vendor, deadline, agentId, agent, server } = turn;
  // A turn can fail before its program has started; that does not count as an early exit.
  const exitedEarly = agent?.hasExited() ?? false;
  const kind = classifyExternalError(error, vendor, { stopReason, aborted: deadline.aborted, exitedEarly });
  // Classifying also logs: the end of the program's stderr goes along with the kind, so call this
  // once for each ending.
  warnAdapterTail(agentId, kind, agent?.stderrTail() ?? '', server?.bearer);
  return kind;
}

function stopMessage(
  { caps, label, refusedEdits, mirror }: ExternalTurn,
  kind: RunErrorKind,
  stopReason: StopReason,
): string {
  if (kind === 'step_limit') return `The run reached its ${caps.maxSteps}-step limit and stopped before finishing.`;
  if (kind === 'timeout') return `The run reached its ${caps.timeoutMinutes}-minute limit and was stopped.`;
  // The person's own cancellation was settled in endAsTold and does not get here.
  if (stopReason === 'cancelled' && refusedEdits.length > 0) {
    return `${label} tried to change ${pathsOf(refusedEdits)} directly and stopped instead of using the write tools.`;
  }
  // The program's own words explain a refusal best; the set sentence steps in when they are blank.
  if (stopReason === 'refusal') return mirror.text.trim() || `${label} refused to answer.`;
  return `${label} ended the turn without finishing (${stopReason}).`;
}

export const retelling = (refusedEdits: readonly RefusedEdit[]): string =>
  `You tried to change ${pathsOf(refusedEdits)} directly. Direct file changes are not available here; ` +
  'use the write_file, edit_file, delete_file or move tool for every change, then continue.';

/**
 * An edit without a path goes by its title, and repeats are dropped: two edits of a.md and one
 * titled Edit give "a.md, Edit".
 */
const pathsOf = (edits: readonly RefusedEdit[]): string =>
  [...new Set(edits.map(({ path, title }) => path ?? title))].join(', ');
