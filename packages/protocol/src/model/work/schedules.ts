// People do not write cron: these are the shapes of schedule that an editor offers instead.

interface TimeOfDay {
  /**
   * An hour from 0 to 23 and a minute from 0 to 59 when read from cron; cronOfPreset writes both
   * without checking them.
   */
  hour: number;
  minute: number;
}

export type SchedulePreset =
  | { kind: 'interval'; every: number; unit: 'minutes' | 'hours' }
  | ({ kind: 'daily' } & TimeOfDay)
  | ({ kind: 'weekdays' } & TimeOfDay)
  /** Sunday is 0. */
  | ({ kind: 'weekly'; weekday: number } & TimeOfDay)
  | ({ kind: 'monthly'; day: number } & TimeOfDay)
  | { kind: 'custom'; cron: string };
export type SchedulePresetKind = SchedulePreset['kind'];

export const SCHEDULE_PRESET_KINDS: readonly SchedulePresetKind[] = [
  'interval',
  'daily',
  'weekdays',
  'weekly',
  'monthly',
  'custom',
];

export const SCHEDULE_INTERVALS = { minutes: [5, 10, 15, 20, 30], hours: [1, 2, 3, 4, 6, 8, 12] } as const;

/**
 * Monday comes first here, so an index is not a cron number: Sunday is at index 6 but has the
 * number 0.
 */
export const WEEKDAY_NAMES = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'] as const;
/** The cron number of each name at the same place. */
export const WEEKDAY_NUMBERS = [1, 2, 3, 4, 5, 6, 0] as const;

export const DEFAULT_SCHEDULE = '0 9 * * 1-5';

const cronFields = (cron: string): string[] => cron.trim().split(/\s+/);

/** Counts the fields only; whether each is valid is for the evaluator to say. */
export function isFiveFieldCron(cron: string): boolean {
  return cronFields(cron).length === 5;
}

/** The shape that an expression has, or a custom one that keeps it as it was written. */
export function presetOfCron(cron: string): SchedulePreset {
  return offeredPresetOf(cron) ?? { kind: 'custom', cron };
}

/**
 * Null means that no offered shape fits, and presetOfCron then keeps the text as custom.
 */
function offeredPresetOf(cron: string): SchedulePreset | null {
  if (!isFiveFieldCron(cron)) return null;
  const [minutes = '', hours = '', day = '', month = '', weekday = ''] = cronFields(cron);
  if (month !== '*') return null;
  const everyDay = day === '*' && weekday === '*';

  const minuteStep = stepOf(minutes);
  if (minuteStep !== null && hours === '*' && everyDay) return { kind: 'interval', every: minuteStep, unit: 'minutes' };
  const minute = numberOf(minutes, 59);
  // A list, a range or a star in the minutes ends here, since the remaining shapes need one fixed
  // minute.
  if (minute === null) return null;

  const hourStep = stepOf(hours);
  if (hourStep !== null && everyDay) return minute === 0 ? { kind: 'interval', every: hourStep, unit: 'hours' } : null;
  const hour = numberOf(hours, 23);
  if (hour === null) return null;

  if (everyDay) return { kind: 'daily', hour, minute };
  if (day === '*') {
    if (weekday === '1-5') return { kind: 'weekdays', hour, minute };
    const number = numberOf(weekday, 6);
    return number === null ? null : { kind: 'weekly', hour, minute, weekday: number };
  }
  // With both a day and a weekday set, no offered shape fits.
  const number = weekday === '*' ? numberOf(day, 31) : null;
  // The truth test turns away day 0 as well as null.
  return number ? { kind: 'monthly', hour, minute, day: number } : null;
}

function stepOf(field: string): number | null {
  const step = /^\*\/(\d+)$/.exec(field)?.[1];
  return step === undefined ? null : Number(step);
}

function numberOf(field: string, most: number): number | null {
  // Digits are tested first because Number alone would read an empty text as 0. A leading zero is
  // lost: `09` gives 9.
  return /^\d+$/.test(field) && Number(field) <= most ? Number(field) : null;
}

export function cronOfPreset(preset: SchedulePreset): string {
  switch (preset.kind) {
    case 'interval':
      return preset.unit === 'minutes' ? `*/${preset.every} * * * *` : `0 */${preset.every} * * *`;
    case 'daily':
      return `${preset.minute} ${preset.hour} * * *`;
    case 'weekdays':
      return `${preset.minute} ${preset.hour} * * 1-5`;
    case 'weekly':
      return `${preset.minute} ${preset.hour} * * ${preset.weekday}`;
    case 'monthly':
      return `${preset.minute} ${preset.hour} ${preset.day} * *`;
    case 'custom':
      return preset.cron;
  }
}

/** Switches a preset to another kind, keeping what carries over. */
export function withPresetKind(preset: SchedulePreset, kind: SchedulePresetKind): SchedulePreset {
  if (preset.kind === kind) return preset;
  // Interval and custom presets hold no hour, so they start from 9:00; a weekly one at 14:30
  // turned daily stays at 14:30.
  const { hour, minute } = 'hour' in preset ? preset : { hour: 9, minute: 0 };
  switch (kind) {
    case 'interval':
      return { kind, every: 15, unit: 'minutes' };
    case 'daily':
    case 'weekdays':
      return { kind, hour, minute };
    case 'weekly':
      return { kind, hour, minute, weekday: 1 };
    case 'monthly':
      return { kind, hour, minute, day: 1 };
    case 'custom':
      return { kind, cron: cronOfPreset(preset) };
  }
}
