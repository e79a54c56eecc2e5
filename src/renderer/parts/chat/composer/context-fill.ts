import type { Answer } from '../../../app/engine/contract.ts';
import { formatTokensCompact } from '../../../ui/format/costs.ts';
import { programName } from '../../../ui/format/model-labels.ts';

/** How much the next turn of a conversation would send. */
export type ContextReport = NonNullable<Answer<'thread.context'>>;

/** An agent program may not tell how large its window is. */
export const isMeasured = (report: ContextReport | null): report is ContextReport =>
  report !== null && !(report.external && report.window === null);

/** From 0 to 1. */
export function contextFill(report: ContextReport | null): number {
  const room = isMeasured(report) ? (report.window ?? report.usable) : 0;
  return room > 0 ? Math.min(1, report!.used / room) : 0;
}

export function contextLine({ used, window, external, modelRef }: ContextReport, modelLabel: string): string {
  const count = formatTokensCompact(used);
  if (window) return `${count} of ${formatTokensCompact(window)} · ${modelLabel}`;
  return external
    ? `${count} used · window not reported by ${programName(modelRef)}`
    : `${count} used · this model publishes no window · ${modelLabel}`;
}
