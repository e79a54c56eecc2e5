import type { OccurrenceCard } from './lanes.ts';

/** What a run of a task asks of the person. */
export type TaskTurnKind = 'failed' | 'gate' | 'manual' | 'question' | 'review';

export const TURN_LABELS: Readonly<Record<TaskTurnKind, string>> = {
  failed: 'Failed',
  gate: 'Final review',
  manual: 'Your step',
  question: 'Question',
  review: 'Review',
};

export function turnKindOf({ occurrence, step }: Pick<OccurrenceCard, 'occurrence' | 'step'>): TaskTurnKind {
  if (occurrence.status === 'failed') return 'failed';
  if (step?.gate) return 'gate';
  if (step?.state === 'awaiting-person') return 'manual';
  return step?.state === 'question' ? 'question' : 'review';
}

/** The conversation behind a turn: that of its step, or of the last step that had one. */
export const latestRunIdOf = ({ occurrence, step }: Pick<OccurrenceCard, 'occurrence' | 'step'>): string | null =>
  step?.runIds.at(-1) ?? occurrence.steps.findLast(({ runIds }) => runIds.length)?.runIds.at(-1) ?? null;
