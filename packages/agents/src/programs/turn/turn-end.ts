// How a program's turn ended, as its run tells it.
import type { AgentRun, RunErrorKind } from '@corvelane/protocol';
import { markRunBudgetStop } from '../../runtime/run/usage.ts';
import type { RunCaps } from '../../runtime/run/run-caps.ts';
import type { RefusedEdit } from '../permissions.ts';

/** Ends a turn for a reason that we know ourselves. */
export class TurnFailure extends Error {
  override readonly name = 'TurnFailure';
  readonly kind: RunErrorKind;
  constructor(kind: RunErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

export function endWith(run: AgentRun, kind: RunErrorKind, message: string): void {
  run.status = kind === 'step_limit' || kind === 'timeout' ? 'stopped' : 'failed';
  run.errorKind = kind;
  if (message) run.errorMessage = message;
}

export function endByBudget(run: AgentRun, budgetUsd: number): void {
  run.status = 'stopped';
  markRunBudgetStop(run, budgetUsd);
}

interface Ending {
  readonly kind: RunErrorKind;
  readonly stopReason: string;
  readonly caps: RunCaps;
  readonly label: string;
  readonly refusedEdits: readonly RefusedEdit[];
  readonly replyText: string;
}

/** What the person is told of a turn that the program ended without being done. */
export function stopMessage({ kind, stopReason, caps, label, refusedEdits, replyText }: Ending): string {
  if (kind === 'step_limit') return `The run reached its ${caps.maxSteps}-step limit and stopped before finishing.`;
  if (kind === 'timeout') return `The run reached its ${caps.timeoutMinutes}-minute limit and was stopped.`;
  if (stopReason === 'cancelled' && refusedEdits.length > 0) {
    return `${label} tried to change ${pathsOf(refusedEdits)} directly and stopped instead of using the write tools.`;
  }
  if (stopReason === 'refusal') return replyText.trim() || `${label} refused to answer.`;
  return `${label} ended the turn without finishing (${stopReason}).`;
}

export const retelling = (refusedEdits: readonly RefusedEdit[]): string =>
  `You tried to change ${pathsOf(refusedEdits)} directly. Direct file changes are not available here; ` +
  'use the write_file, edit_file, delete_file or move tool for every change, then continue.';

const pathsOf = (edits: readonly RefusedEdit[]): string =>
  [...new Set(edits.map(({ path, title }) => path ?? title))].join(', ');
