// What a run may use up.
import type { Persona } from '@corvelane/protocol';
import { DEFAULT_RUN_BUDGET_USD } from '@corvelane/protocol/model/cloud/cloud-runs';

const DEFAULT_MAX_STEPS = 80;
const DEFAULT_TIMEOUT_MINUTES = 10;
/** Timers of the platform go off at once when they are given more. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** The longest silence of a model, and the longest tool call that starts no agent. */
export const STALL_MS = 120_000;

export interface RunCaps {
  readonly maxSteps: number;
  readonly budgetUsd: number;
  readonly timeoutMinutes: number;
}

export const runCapsFor = (persona: Pick<Persona, keyof RunCaps>): RunCaps => ({
  maxSteps: persona.maxSteps ?? DEFAULT_MAX_STEPS,
  budgetUsd: persona.budgetUsd ?? DEFAULT_RUN_BUDGET_USD,
  timeoutMinutes: persona.timeoutMinutes ?? DEFAULT_TIMEOUT_MINUTES,
});

export const runTimeoutMs = ({ timeoutMinutes }: Pick<RunCaps, 'timeoutMinutes'>): number =>
  Math.min(timeoutMinutes * 60_000, LONGEST_TIMER_MS);
