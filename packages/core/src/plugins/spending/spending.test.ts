/*
 * Runs the budget and the ledger on a temporary workspace folder, with the settings and the ledger
 * going through files. The clock stands one minute before the end of March 2026, so moving it
 * slightly starts a new month. Where a test needs an older state it writes the ledger file itself,
 * and `stored` reads back what was kept.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { updateSettings } from '../../workspace/settings.ts';
import { pluginBudget, spendSummary } from './budget.ts';
import { spendLedger, type SpendLedger } from './spend-ledger.ts';

let root: string;
let file: string;
let ledger: SpendLedger;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'spending-'));
  // Made by hand, since some tests write the ledger file before the ledger has stored anything.
  mkdirSync(join(root, '.corvelane'));
  file = join(root, '.corvelane/plugin-spend.json');
  ledger = spendLedger(root);
  // Only Date is faked, so timers that the file work may rely on keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-31T23:59:00Z') });
});
afterEach(() => void vi.useRealTimers());

const call = (costUsd: number, more: object = {}) => ({
  modelRef: 'a:b',
  costUsd,
  funding: 'allowance' as const,
  ...more,
});
const stored = () => JSON.parse(readFileSync(file, 'utf8')).months;

test('what the account pays counts against the cap of the month, and what the person pays does not', async () => {
  const budget = pluginBudget(root, ledger);
  await updateSettings(root, { plugins: { monthlyBudgetUsd: { p: 2 } } });
  await ledger.record('p', [call(1.5, { invocationId: 'i' }), call(9, { funding: 'byok', invocationId: 'i' })]);
  // Neither cost may reach the total, which would otherwise become NaN or shrink.
  await ledger.record('p', [call(Number.NaN), call(-1)]);
  // 1.5 and 0.4 make 1.9, still below the cap of 2; the 0.5 of the next check reaches it exactly.
  expect(await budget.check('p', 0.4, 'allowance')).toBeNull();
  expect(await budget.check('p', 0.5, 'allowance')).toEqual({ capUsd: 2, spentUsd: 2 });
  expect(await budget.check('p', 99, 'byok')).toBeNull();
  expect(await spendSummary(root, ledger, 'p')).toEqual({ spentUsd: 1.5, capUsd: 2, capIsDefault: false });
  // Every object inherits something named "constructor", which must be taken neither for a cap nor
  // for an entry.
  expect(await spendSummary(root, ledger, 'constructor')).toEqual({ spentUsd: 0, capUsd: 5, capIsDefault: true });
  vi.setSystemTime(new Date('2026-04-01T00:00:00Z'));
  // Nothing is recorded for April yet, so the 1.5 of March no longer counts.
  expect(await budget.check('p', 0, 'allowance')).toBeNull();
  // The cost of an invocation takes in both ways of paying, 1.5 and 9, and still finds them after
  // the month has changed.
  expect(await ledger.invocationCostUsd('p', 'i')).toBe(10.5);
});

test('the last year and the last calls are kept, and the total counts them all', async () => {
  // Thirteen months from 2025-03 to 2026-03: months count from 0 here, and Date.UTC carries those
  // past 11 over into the next year.
  const months = Array.from({ length: 13 }, (_, at) => new Date(Date.UTC(2025, 2 + at)).toISOString().slice(0, 7));
  const old = { allowanceUsd: 1, calls: [] };
  const before = Object.fromEntries([...months, '2099-01'].map((month) => [month, { p: old }]));
  writeFileSync(file, JSON.stringify({ formatVersion: 3, months: before }));
  await ledger.record(
    'p',
    Array.from({ length: 501 }, () => call(1)),
  );
  // Only 2025-03 has to go. 2099-01 lies after the current month, so it is kept and takes none of
  // the twelve places.
  expect(Object.keys(stored())).toEqual([...months.slice(1), '2099-01']);
  expect(stored()['2026-03'].p.calls).toHaveLength(500);
  // The 1 that stood there and 501 new calls make 502, although only 500 calls are still listed.
  expect(await ledger.monthAllowanceUsd('p')).toBe(502);
});

test('a ledger of the second version is read, and one of a later version is left alone', async () => {
  const second = { '2026-03': { p: { spentUsd: 1.25, calls: [{ at: 'x', modelRef: 'a:b', costUsd: 1.25 }] } } };
  writeFileSync(file, JSON.stringify({ formatVersion: 2, months: second }));
  expect(await ledger.monthAllowanceUsd('p')).toBe(1.25);
  await ledger.record('p', [call(1)]);
  // The upgraded 1.25 and the new 1 add up, and the old call stays ahead of the new one.
  expect(stored()['2026-03'].p).toMatchObject({
    allowanceUsd: 2.25,
    calls: [{ funding: 'allowance' }, { costUsd: 1 }],
  });
  writeFileSync(file, '{"formatVersion":4}');
  // The check must fail here, since taking an unknown format for an empty ledger would let the
  // plugin spend its whole budget again.
  await expect(pluginBudget(root, ledger).check('p', 0, 'allowance')).rejects.toThrow('is at version 4');
});
