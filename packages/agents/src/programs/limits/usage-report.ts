// Claude Code tells of the plan's limits only in the report that it shows a person.
import type { PlanLimits, PlanLimitWindow } from '@corvelane/protocol';
import { modelWindow, planLimits, sessionWindow, weeklyWindow } from './limit-windows.ts';

const LIMITS_HEADING = '### Limits';
const TIER_LINE = /^>\s+Claude\s+(.+?)\s+subscription usage\s*$/;
/**
 * Captures the label, the percentage and, if there is one, the text after "Resets". The dash has
 * to be an em dash.
 */
const WINDOW_LINE = /^\*\*(.+?)\*\*\s+—\s+\*\*(\d+(?:\.\d+)?)%\*\*(?:\s+·\s+Resets\s+(.*))?$/;

const SESSION_LABEL = '5-hour limit';
const SESSION_MINUTES = 300;
const MODEL_PREFIX = 'Weekly · ';
const WEEKLY_LABEL = `${MODEL_PREFIX}all models`;

const DAY_MS = 86_400_000;
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** Null for a report without a limit that we can read. */
export function limitsFromUsageReport(report: string, now: Date): PlanLimits | null {
  const lines = report.split('\n').map((line) => line.trim());
  // A missing heading gives -1, so 0 means not found; otherwise this is the line after the
  // heading.
  const start = lines.indexOf(LIMITS_HEADING) + 1;
  if (start === 0) return null;
  const after = lines.slice(start);
  const end = after.findIndex((line) => line === '---' || line.startsWith('### '));
  const windows = (end < 0 ? after : after.slice(0, end)).flatMap((line) => windowFrom(line, now) ?? []);
  if (windows.length === 0) return null;
  // Searches the whole report, because the tier may stand above the heading.
  const tier = lines.map((line) => TIER_LINE.exec(line)?.[1]).find((found) => found !== undefined);
  return planLimits(windows, tier && unescaped(tier));
}

function windowFrom(line: string, now: Date): PlanLimitWindow | null {
  const [, escaped, percent, reset] = WINDOW_LINE.exec(line) ?? [];
  if (escaped === undefined) return null;
  const label = unescaped(escaped);
  const used = { usedPercent: Number(percent), resetsAt: resetsAt(reset, now) };
  if (label === SESSION_LABEL) return sessionWindow(used, SESSION_MINUTES);
  // This label begins with MODEL_PREFIX too, so it must be compared first, or "all models" would
  // be taken for a model.
  if (label === WEEKLY_LABEL) return weeklyWindow(used);
  return label.startsWith(MODEL_PREFIX) ? modelWindow(used, label.slice(MODEL_PREFIX.length)) : null;
}

/**
 * Takes the backslash from escaped Markdown signs: "Max\_5x" becomes "Max_5x".
 */
const unescaped = (text: string): string => text.replaceAll(/\\([\\`*_[\]<>|])/g, '$1');

/** The report names neither the year nor, reliably, the zone, which is that of this computer. */
function resetsAt(text: string | undefined, now: Date): string | null {
  const [, month = '', day, hour = 0, minutes, half] =
    /^([A-Z][a-z]{2}) (\d{1,2}), (\d{1,2}):(\d{2}) (AM|PM)\b/.exec(text ?? '') ?? [];
  const index = MONTHS.indexOf(month);
  // Text that is missing or does not match ends here as well, since its month is not found.
  if (index < 0 || Number(hour) < 1 || Number(hour) > 12) return null;
  // The remainder turns 12 into 0, so 12:15 AM is 0:15 and 12:15 PM is 12:15.
  const hours = (Number(hour) % 12) + (half === 'PM' ? 12 : 0);
  const inYear = (year: number): Date => new Date(year, index, Number(day), hours, Number(minutes));
  const moment = inYear(now.getFullYear());
  // Without the day of slack, a limit that was reset an hour ago would be dated a year ahead.
  const past = moment.getTime() < now.getTime() - DAY_MS;
  return (past ? inYear(now.getFullYear() + 1) : moment).toISOString();
}
