// Apart from the package's index, so that only those who show or judge schedules load the cron libraries.
import { CronPattern } from 'croner';
import cronstrue from 'cronstrue';
import { presetOfCron, type SchedulePreset, WEEKDAY_NAMES, WEEKDAY_NUMBERS } from '../model/work/schedules.ts';

const parseCron = (cron: string): CronPattern => new CronPattern(cron, undefined, { mode: '5-part' });

/** The evaluator's mark for a weekday in every week, unlike the second or the last of a month. */
export const EVERY_WEEK = parseCron('* * * * *').dayOfWeek[0];

/** An expression in English, or itself when it cannot be read. */
export function cronToHuman(cron: string): string {
  const familiar = presetWords(presetOfCron(cron));
  if (familiar) return familiar;
  try {
    return cronstrue.toString(cron, { verbose: false, use24HourTimeFormat: true, throwExceptionOnParseError: true });
  } catch {
    return cron;
  }
}

/** "Every Monday at 09:00": as people say it, where they have words for it. */
function presetWords(preset: SchedulePreset): string | null {
  if (preset.kind === 'custom') return null;
  if (preset.kind === 'interval') {
    const { every, unit } = preset;
    // Steps that do not divide the hour or the day begin anew with each.
    if (every === 0 || (unit === 'minutes' ? 60 : 24) % every) return null;
    return every === 1 ? `Every ${unit.slice(0, -1)}` : `Every ${every} ${unit}`;
  }
  const time = `${twoDigits(preset.hour)}:${twoDigits(preset.minute)}`;
  if (preset.kind === 'monthly') return `Every month on the ${ordinal(preset.day)} at ${time}`;
  const day = { daily: 'day', weekdays: 'weekday', weekly: '' }[preset.kind];
  return `Every ${preset.kind === 'weekly' ? weekdayName(preset.weekday) : day} at ${time}`;
}

/** "1st", "22nd", "13th" */
export function ordinal(value: number): string {
  const isTeen = Math.floor(value / 10) % 10 === 1;
  return value + ((!isTeen && ['th', 'st', 'nd', 'rd'][value % 10]) || 'th');
}

const weekdayName = (weekday: number): string =>
  WEEKDAY_NAMES[(WEEKDAY_NUMBERS as readonly number[]).indexOf(weekday)]!;

type Cadence = 'daily' | 'weekdays' | 'monthly' | { weekday: number };

/** On which days an expression fires, when that is a simple rhythm. */
export function cronCadence(pattern: CronPattern): Cadence | null {
  const weekdays = selected(pattern.dayOfWeek);
  const special =
    pattern.lastDayOfMonth ||
    pattern.lastWeekday ||
    pattern.nearestWeekdays.some(Boolean) ||
    weekdays.some((weekday) => pattern.dayOfWeek[weekday] !== EVERY_WEEK);
  if (special || selected(pattern.month).length < 12) return null;

  if (pattern.starDOW) {
    const days = selected(pattern.day);
    if (days.length === 31) return 'daily';
    // Later days are missing from some months. The evaluator counts days from 0.
    return days.length === 1 && days[0]! < 28 ? 'monthly' : null;
  }
  if (!pattern.starDOM) return null;
  if (weekdays.length === 7) return 'daily';
  if (weekdays.join() === '1,2,3,4,5') return 'weekdays';
  return weekdays.length === 1 ? { weekday: weekdays[0]! } : null;
}

/** A label for lists, such as "15m", "Daily 09:00" or "Mon 09:00"; the expression itself when none fits. */
export function shortCronLabel(cron: string): string {
  try {
    return labelOf(parseCron(cron)) ?? cron;
  } catch {
    return cron;
  }
}

function labelOf(pattern: CronPattern): string | null {
  const cadence = cronCadence(pattern);
  if (!cadence) return null;
  const minutes = selected(pattern.minute);
  const hours = selected(pattern.hour);
  if (minutes.length === 1 && hours.length === 1) {
    return `${cadenceLabel(cadence)} ${twoDigits(hours[0]!)}:${twoDigits(minutes[0]!)}`;
  }
  if (cadence !== 'daily') return null;
  if (minutes.length === 1) return stepLabel(hours, 24, 'h');
  return hours.length === 24 ? stepLabel(minutes, 60, 'm') : null;
}

function cadenceLabel(cadence: Cadence): string {
  if (cadence === 'daily') return 'Daily';
  if (cadence === 'weekdays') return 'Wkdays';
  if (cadence === 'monthly') return 'Monthly';
  return weekdayName(cadence.weekday).slice(0, 3);
}

function stepLabel(values: number[], size: number, unit: string): string | null {
  const step = size / values.length;
  const even = Number.isInteger(step) && values.every((value, place) => value === values[0]! + place * step);
  return even ? step + unit : null;
}

function selected(field: number[]): number[] {
  return field.flatMap((mark, value) => (mark ? [value] : []));
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}
