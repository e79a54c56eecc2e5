// How windows write money, token counts, shares and sizes.

/** For costs that are often fractions of a cent. */
export function formatUsd(amount: number): string {
  if (amount < 0.001) return '<$0.001';
  const thousandths = amount.toFixed(3);
  return `$${Number(thousandths) >= 1 ? amount.toFixed(2) : thousandths}`;
}

export function formatUsdOrZero(amount: number): string {
  return amount === 0 ? '$0.00' : formatUsd(amount);
}

/** For budgets and totals; cents are dropped from 100 dollars up. */
export function formatDollars(amount: number): string {
  const value = finite(amount);
  const digits = Math.abs(value) < 100 ? 2 : 0;
  // No formatter is kept ready, since making one would delay every start.
  return value.toLocaleString('en-US', {
    style: 'currency',
    currency: 'USD',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });
}

export function formatTokenCount(count: number): string {
  const value = finite(count);
  const size = Math.abs(value);
  if (size >= 1e9) return `${(value / 1e9).toFixed(1)}B`;
  if (size >= 1e6) return `${(value / 1e6).toFixed(1)}M`;
  if (size >= 1e3) return `${(value / 1e3).toFixed(1)}K`;
  return String(Math.round(value));
}

/** The part as a whole percentage of the total, at most 100; null when there is no total. */
export function percentOf(total: number, part: number): number | null {
  return total === 0 ? null : Math.min(100, Math.round((part / total) * 100));
}

export function formatPercent(value: number): string {
  return `${Math.round(value)}%`;
}

const KIB = 1024;
const MIB = KIB * 1024;
const GIB = MIB * 1024;

export function formatBytes(bytes: number): string {
  const value = Math.max(0, finite(bytes));
  if (value >= GIB) return `${shortDecimal(value / GIB, 2)} GB`;
  if (value >= MIB) return `${shortDecimal(value / MIB, 1)} MB`;
  if (value >= KIB) return `${Math.round(value / KIB)} KB`;
  return `${Math.round(value)} B`;
}

function shortDecimal(value: number, digits: number): string {
  return String(Number(value.toFixed(digits)));
}

function finite(value: number): number {
  return Number.isFinite(value) ? value : 0;
}
