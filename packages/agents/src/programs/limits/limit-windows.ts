/*
 * Builds the windows of a plan's limits in one form for the readers of different programs, and
 * sorts them into one answer.
 */
import type { PlanLimits, PlanLimitWindow } from '@corvelane/protocol';

/**
 * In minutes, like the lengths passed in below.
 */
const HOUR = 60;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;

interface Used {
  readonly usedPercent: number;
  readonly resetsAt: string | null;
}

export const sessionWindow = (used: Used, minutes?: number | null): PlanLimitWindow => ({
  kind: 'session',
  label: minutes ? `Session (${Math.round(minutes / HOUR)}h)` : 'Session',
  ...used,
});

/**
 * A length below a week shows as days, so 4320 minutes give "3d"; 10080 or no length gives
 * "Weekly".
 */
export const weeklyWindow = (used: Used, minutes?: number | null): PlanLimitWindow => ({
  kind: 'weekly',
  label: minutes && minutes < WEEK ? `${Math.round(minutes / DAY)}d` : 'Weekly',
  ...used,
});

export const modelWindow = (used: Used, model: string): PlanLimitWindow => ({
  kind: 'model',
  label: `Weekly · ${model}`,
  ...used,
});

const ORDER: readonly PlanLimitWindow['kind'][] = ['session', 'weekly', 'model'];

/**
 * Windows of one kind keep their order, as the sort is stable.
 */
export const planLimits = (windows: readonly PlanLimitWindow[], tier: string | undefined): PlanLimits => ({
  fetchedAt: new Date().toISOString(),
  ...(tier !== undefined && { tier }),
  windows: windows.toSorted((a, b) => ORDER.indexOf(a.kind) - ORDER.indexOf(b.kind)),
});
