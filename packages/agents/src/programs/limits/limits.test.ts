import { afterEach, expect, test, vi } from 'vitest';
import { isRunning, type ProgramName, type Scenario } from '../../../../../e2e/stand-ins/agent-program/index.ts';
import { openWorkbench } from '../test/workbench.ts';
import { limitsFrom } from './rate-limits.ts';
import { hasPlanLimits, readPlanLimits } from './read-limits.ts';
import { limitsFromUsageReport } from './usage-report.ts';

afterEach(() => void vi.restoreAllMocks());

/**
 * Only the lines between the heading and the rule count, so the 99% above and Sonnet below are
 * left out. "Something else" has the form of a limit but no known label, and "Foo" is no month,
 * which makes that reset null.
 */
const REPORT = `> Claude Max\\_5x subscription usage
**Weekly · all models** — **99%**
### Limits
**Weekly · Opus** — **3%**
**5-hour limit** — **12.5%** · Resets Jan 2, 9:00 AM (Europe/Berlin)
**Something else** — **1%**
**Weekly · all models** — **40%** · Resets Foo 2, 9:00 AM
---
**Weekly · Sonnet** — **5%**`;

test("the limits stand in their part of Claude's report", () => {
  // Seen from 30 December 2025, 2 January 2025 is long past, so the reset is placed in 2026.
  const limits = limitsFromUsageReport(REPORT, new Date(2025, 11, 30));
  expect(limits).toMatchObject({
    tier: 'Max_5x',
    windows: [
      { label: 'Session (5h)', usedPercent: 12.5, resetsAt: new Date(2026, 0, 2, 9).toISOString() },
      { label: 'Weekly', usedPercent: 40, resetsAt: null },
      { label: 'Weekly · Opus', usedPercent: 3, resetsAt: null },
    ],
  });
  expect(limitsFromUsageReport(REPORT.replace('### Limits', ''), new Date())).toBeNull();
});

// A moment less than a day back stays in its year: at noon on 31 December, 9:00 of that day is 3
// hours back and stays, while 9:00 of the day before is 27 hours back and moves on a year.
test.each([
  ['Dec 31, 9:00 AM', new Date(2025, 11, 31, 12), new Date(2025, 11, 31, 9)],
  ['Dec 30, 9:00 AM', new Date(2025, 11, 31, 12), new Date(2026, 11, 30, 9)],
  ['Jun 1, 12:15 AM', new Date(2025, 4, 31), new Date(2025, 5, 1, 0, 15)],
  ['Jun 1, 12:15 PM', new Date(2025, 4, 31), new Date(2025, 5, 1, 12, 15)],
  ['Jun 1, 13:15 PM', new Date(2025, 4, 31), null],
])('a reset at "%s"', (reset, now, expected) => {
  const report = `### Limits\n**5-hour limit** — **1%** · Resets ${reset}`;
  expect(limitsFromUsageReport(report, now)?.windows[0]?.resetsAt).toBe(expected?.toISOString() ?? null);
});

test("Codex's limits by their lengths, and by name where there are several", () => {
  const snapshot = (limitName: string, days: number) => ({
    limitName,
    planType: 'plus',
    primary: { usedPercent: 10, windowDurationMins: 300, resetsAt: 1_700_000_000 },
    secondary: { usedPercent: 20, windowDurationMins: days * 1440 },
  });
  const labels = (answer: object) => limitsFrom(answer).windows.map(({ label }) => label);
  // The null snapshot is dropped, so the single one in rateLimits is used, and its labels carry no
  // name.
  const one = { rateLimitsByLimitId: { a: null }, rateLimits: snapshot('Codex', 3) };
  expect(limitsFrom(one)).toMatchObject({ tier: 'plus', windows: [{ resetsAt: '2023-11-14T22:13:20.000Z' }, {}] });
  expect(labels(one)).toEqual(['Session (5h)', '3d']);
  const two = { rateLimitsByLimitId: { a: snapshot('A', 7), b: snapshot('B', 7) } };
  expect(labels(two)).toEqual(['A · Session (5h)', 'B · Session (5h)', 'A · Weekly', 'B · Weekly']);
  expect(() => limitsFrom({})).toThrow('no snapshot');
  expect(() => limitsFrom({ rateLimits: { primary: {} } })).toThrow(
    expect.objectContaining({ code: 'rate_limits_unparsed' }),
  );
});

test.each<[ProgramName, Scenario, string[] | null]>([
  ['claude-agent', { usageReport: REPORT }, ['Session (5h)', 'Weekly', 'Weekly · Opus']],
  ['claude-agent', { usageReport: 'Nothing.' }, null],
  ['codex', { rateLimits: { rateLimits: { primary: { usedPercent: 1 } } } }, ['Session']],
  ['codex', {}, null],
  ['grok-build', {}, null],
])('%s is asked what is left of the plan', async (agentId, scenario, expected) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const bench = await openWorkbench(agentId, scenario);
  const { host, program } = bench;
  const limits = await readPlanLimits({ agentId, executable: program.executable, host });
  expect(limits?.windows.map(({ label }) => label) ?? null).toEqual(expected);
  // An agent without a reader gives null too, but without a warning.
  expect(warn).toHaveBeenCalledTimes(expected === null && hasPlanLimits(agentId) ? 1 : 0);
  expect(program.toldOf('started').filter(({ pid }) => isRunning(pid))).toEqual([]);
  await bench.close();
});
