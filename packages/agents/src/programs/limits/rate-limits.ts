// The limits of the person's plan as the Codex app server answers them.
import { record, z, type PlanLimits, type PlanLimitWindow } from '@corvelane/protocol';
import { planLimits, sessionWindow, weeklyWindow } from './limit-windows.ts';

/**
 * The code tells an answer of the wrong shape from one that holds no snapshot.
 */
class RateLimitsReadError extends Error {
  override readonly name = 'RateLimitsReadError';
  readonly code: 'rate_limits_empty' | 'rate_limits_unparsed';
  constructor(code: RateLimitsReadError['code'], message: string) {
    super(message);
    this.code = code;
  }
}

const text = z.string().nullish();
const RateLimitWindow = record({
  usedPercent: z.number(),
  windowDurationMins: z.number().nullish(),
  /** In seconds since the epoch. */
  resetsAt: z.number().nullish(),
});
type RateLimitWindow = z.infer<typeof RateLimitWindow>;
const RateLimitSnapshot = record({
  limitId: text,
  limitName: text,
  planType: text,
  primary: RateLimitWindow.nullish(),
  secondary: RateLimitWindow.nullish(),
});
type RateLimitSnapshot = z.infer<typeof RateLimitSnapshot>;
const RateLimitsRead = record({
  rateLimits: RateLimitSnapshot.nullish(),
  rateLimitsByLimitId: z.record(z.string(), RateLimitSnapshot.nullable()).nullish(),
});

/**
 * Throws unless the answer holds a snapshot. The windows of several snapshots are joined, and the
 * tier is taken from the first.
 */
export function limitsFrom(answer: unknown): PlanLimits {
  const read = RateLimitsRead.safeParse(answer);
  if (!read.success) throw new RateLimitsReadError('rate_limits_unparsed', read.error.message);
  const { rateLimits, rateLimitsByLimitId } = read.data;
  const named = Object.values(rateLimitsByLimitId ?? {}).filter((snapshot) => snapshot !== null);
  // The snapshots by id go before the single one, which counts only when the map is missing, empty
  // or holds nothing but nulls.
  const snapshots = named.length > 0 ? named : rateLimits ? [rateLimits] : [];
  const [first] = snapshots;
  if (!first) {
    const message = 'the program answered the rate-limits call with no snapshot';
    throw new RateLimitsReadError('rate_limits_empty', message);
  }
  const windows = snapshots.flatMap((snapshot) => windowsOf(snapshot, snapshots.length > 1));
  return planLimits(windows, first.planType ?? undefined);
}

/**
 * The place decides the kind, not the length: a secondary limit of 4320 minutes is still a weekly
 * window, labelled "3d".
 */
function windowsOf(
  { limitName, limitId, primary, secondary }: RateLimitSnapshot,
  severalPlans: boolean,
): PlanLimitWindow[] {
  const windows = [
    ...(primary ? [sessionWindow(usedOf(primary), primary.windowDurationMins)] : []),
    ...(secondary ? [weeklyWindow(usedOf(secondary), secondary.windowDurationMins)] : []),
  ];
  // Several snapshots may each have a "Weekly", so the name is put in front, as in "A · Weekly".
  const name = limitName ?? limitId ?? 'Limit';
  return severalPlans ? windows.map((window) => ({ ...window, label: `${name} · ${window.label}` })) : windows;
}

/**
 * Date counts in milliseconds, hence the factor: 1700000000 becomes 2023-11-14T22:13:20.000Z. A
 * missing time, null and 0 all give null.
 */
const usedOf = ({ usedPercent, resetsAt }: RateLimitWindow) => ({
  usedPercent,
  resetsAt: resetsAt ? new Date(resetsAt * 1000).toISOString() : null,
});
