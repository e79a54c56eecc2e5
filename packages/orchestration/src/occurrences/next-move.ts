import type { AgentRunStatus, Occurrence, StepState, Task } from '@corvelane/protocol';
import { currentIndex } from './steps.ts';

/** What is known of the current step's last run. */
export interface LastRun {
  readonly status: AgentRunStatus;
  /** It failed in a way that may be over in a minute. */
  readonly transient: boolean;
  /** Its conversation has a question for the person. */
  readonly asksPerson: boolean;
}

export type Move =
  | { kind: 'complete' }
  | { kind: 'wait' }
  | { kind: 'start-run'; subtask: Task | null }
  | { kind: 'step-done' }
  | { kind: 'park'; state: Extract<StepState, 'review' | 'awaiting-person' | 'question'> }
  | { kind: 'retry' }
  | { kind: 'fail'; cancelled?: true };

/** What happens next with an occurrence. Every move but the first two is about its current step. */
export function nextMove(
  task: Task,
  all: readonly Task[],
  occurrence: Occurrence,
  lastRun: LastRun | null,
  retriedOnce: boolean,
): Move {
  const step = occurrence.steps[currentIndex(occurrence)];
  if (!step) return { kind: 'complete' };
  const subtask = step.subtaskId === undefined ? null : all.find(({ id }) => id === step.subtaskId);

  if (step.state === 'pending') {
    if (step.gate) return { kind: 'park', state: 'review' };
    if (subtask === undefined) return { kind: 'fail' };
    return (subtask ?? task).agent ? { kind: 'start-run', subtask } : { kind: 'park', state: 'awaiting-person' };
  }
  if (step.state !== 'running' || !lastRun || lastRun.status === 'running') return { kind: 'wait' };
  // However the run ended: as long as its question is open, the conversation takes nothing but the answer.
  if (lastRun.asksPerson) return { kind: 'park', state: 'question' };
  switch (lastRun.status) {
    case 'succeeded':
      return (subtask ?? task).requireReview ? { kind: 'park', state: 'review' } : { kind: 'step-done' };
    case 'cancelled':
      return { kind: 'fail', cancelled: true };
    case 'stopped':
      return { kind: 'fail' };
    case 'failed':
      return lastRun.transient && !retriedOnce ? { kind: 'retry' } : { kind: 'fail' };
  }
}
