import type { AgentRun } from '@corvelane/protocol';
import type { RunCaps } from '../../run/run-caps.ts';
import { markRunBudgetStop } from '../../run/usage.ts';

interface AttemptEnd {
  readonly costUsd: number;
  readonly loops: boolean;
  readonly steps: number;
  /** The last step left the model with more to do. */
  readonly goesOn: boolean;
  /** A time limit of the loop ended it. */
  readonly timedOut: boolean;
  /** The run's whole time has passed. */
  readonly timeIsUp: boolean;
}

/** Notes on the run which of its limits ended it, if one did. */
export function endedByLimit(run: AgentRun, caps: RunCaps, end: AttemptEnd): boolean {
  const stop = (kind: AgentRun['errorKind'], message?: string): true => {
    run.errorKind = kind;
    if (message) run.errorMessage = message;
    return true;
  };
  if (end.costUsd >= caps.budgetUsd) {
    markRunBudgetStop(run, caps.budgetUsd);
    return true;
  }
  if (end.loops) return stop('tool_loop', 'The same tool call repeated five times with the same result.');
  if (end.steps >= caps.maxSteps && end.goesOn) {
    return stop('step_limit', `The run reached its ${caps.maxSteps}-step limit and stopped before finishing.`);
  }
  if (!end.timedOut) return false;
  return end.timeIsUp
    ? stop('timeout', `The run reached its ${caps.timeoutMinutes}-minute limit and was stopped.`)
    : stop('timeout');
}
