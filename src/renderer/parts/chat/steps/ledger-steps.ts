import type { LedgerStep } from './step-blocks.ts';
import { toolStepIcon } from './tool-steps.ts';
import type { ToolItem } from '../transcript/transcript-model.ts';

/** How the change, hand-off, question or offer stands that a step made. */
export type ReviewState = 'pending' | 'applied' | 'rejected';
type ReviewOf = (tool: ToolItem) => ReviewState | null;

/** "unreported": the run ended before the step did. */
type StepStatus = 'done' | 'running' | 'failed' | 'review' | 'applied' | 'rejected' | 'unreported';

/** More steps than this get a header, which folds them once the run is over. */
const FOLD_AFTER = 2;
export const hasHeader = (steps: readonly LedgerStep[]): boolean => steps.length > FOLD_AFTER;

export function needsReview(tool: ToolItem, reviewOf: ReviewOf): boolean {
  const review = reviewOf(tool);
  return review === 'pending' || (review === null && tool.state === 'approval');
}

export function statusOf(step: LedgerStep, isLive: boolean, reviewOf: ReviewOf): StepStatus {
  if (step.kind === 'reasoning') return isLive ? 'running' : 'done';
  const { tool } = step;
  if (needsReview(tool, reviewOf)) return 'review';
  const review = reviewOf(tool);
  if (review === 'applied' || review === 'rejected') return review;
  if (tool.state === 'error') return 'failed';
  if (tool.state === 'denied') return 'rejected';
  if (tool.state === 'done') return 'done';
  return isLive ? 'running' : 'unreported';
}

export const stepIcon = (step: LedgerStep): string =>
  step.kind === 'tool' ? toolStepIcon(step.tool.name) : 'lucideLightbulb';

export function ledgerSummary(steps: readonly LedgerStep[], reviewOf: ReviewOf) {
  const tools = steps.flatMap((step) => (step.kind === 'tool' ? [step.tool] : []));
  return {
    count: steps.length,
    icons: [...new Set(steps.map(stepIcon))],
    needsReview: tools.filter((tool) => needsReview(tool, reviewOf)).length,
    failed: tools.filter(({ state }) => state === 'error').length,
  };
}

/** "0:05", "1:02:05": how long a step has been running. */
export function formatClock(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  const twoDigits = (value: number): string => String(value).padStart(2, '0');
  return `${hours ? `${hours}:${twoDigits(minutes)}` : minutes}:${twoDigits(seconds % 60)}`;
}
