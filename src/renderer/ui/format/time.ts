// How windows write times and durations. Each gives the empty text for what it cannot read.

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const MONTH = 30 * DAY;

let relative: Intl.RelativeTimeFormat | undefined;

/** "just now", else the person's own language's short form, such as "5 min. ago". */
export function formatRelativeTime(iso: string, now = Date.now()): string {
  const difference = Date.parse(iso) - now;
  if (Number.isNaN(difference)) return '';
  const distance = Math.abs(difference);
  if (distance < MINUTE) return 'just now';
  const [unit, size] = (
    distance < HOUR
      ? ['minute', MINUTE]
      : distance < DAY
        ? ['hour', HOUR]
        : distance < MONTH
          ? ['day', DAY]
          : ['month', MONTH]
  ) as [Intl.RelativeTimeFormatUnit, number];
  relative ??= new Intl.RelativeTimeFormat(undefined, { style: 'narrow', numeric: 'always' });
  return relative.format(Math.round(difference / size), unit);
}

export function formatElapsed(ms: number): string {
  if (!Number.isFinite(ms) || ms < 0) return '';
  const seconds = Math.round(ms / 1000);
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

export function formatTimeUntil(iso: string, now: Date): string {
  const difference = Date.parse(iso) - now.getTime();
  if (Number.isNaN(difference)) return '';
  if (difference <= 0) return 'now';
  const minutes = Math.floor(difference / MINUTE);
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return `${hours}h${rest(minutes % 60, 'm')}`;
  return `${Math.floor(hours / 24)}d${rest(hours % 24, 'h')}`;
}

const rest = (count: number, unit: string) => (count ? ` ${count}${unit}` : '');

/** How long a run took; empty while it goes on. */
export function runDuration(startedAt: string, endedAt?: string): string {
  return endedAt ? formatElapsed(Date.parse(endedAt) - Date.parse(startedAt)) : '';
}

/** The time alone today, else with "Yesterday" or the day, and with the year when it is another one. */
export function clockLabel(iso: string, now = Date.now()): string {
  const date = new Date(iso);
  if (Number.isNaN(date.getTime())) return '';
  const time = clock().format(date);
  const today = new Date(now);
  if (date.toDateString() === today.toDateString()) return time;
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  if (date.toDateString() === yesterday.toDateString()) return `Yesterday ${time}`;
  const day = `${date.getDate()} ${monthFormat.format(date)}`;
  return date.getFullYear() === today.getFullYear() ? `${day} ${time}` : `${day} ${date.getFullYear()} ${time}`;
}

/** The full date and time, to show when a short one is pointed at. */
export function clockTitle(iso: string): string {
  const date = new Date(iso);
  if (Number.isNaN(date.getTime())) return '';
  fullFormat ??= new Intl.DateTimeFormat('en-US', { dateStyle: 'full', timeStyle: 'short', hourCycle: hourCycle() });
  return fullFormat.format(date);
}

// Formats are slow to make, and a conversation holds thousands of times.
const monthFormat = new Intl.DateTimeFormat('en-US', { month: 'short' });
let fullFormat: Intl.DateTimeFormat | undefined;
let clockFormat: Intl.DateTimeFormat | undefined;
const clock = () =>
  (clockFormat ??= new Intl.DateTimeFormat('en-US', { hour: 'numeric', minute: '2-digit', hourCycle: hourCycle() }));

/** The application speaks English, but a person reads 09:41 or 9:41 AM as their system does. */
const hourCycle = () => new Intl.DateTimeFormat(undefined, { hour: 'numeric' }).resolvedOptions().hourCycle;
