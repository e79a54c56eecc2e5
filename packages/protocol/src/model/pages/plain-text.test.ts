/*
 * Holds plainText to its output on nested and escaped marks, and to a bounded time on unclosed
 * ones.
 */
import { expect, test } from 'vitest';
import { plainText } from './plain-text.ts';

test.each([
  ['see [the *plan*](https://x.org/a_(b)) now', 'see the plan now'],
  ['[![logo](a.png)](https://x.org)', 'logo'],
  ['[[Notes/Plan|the plan]] and [[Other]]', 'the plan and Other'],
  ['***both*** __bold__ _slanted_', 'both bold slanted'],
  ['snake\\_case, \\*not\\* `C:\\_x`', 'snake_case, *not* C:\\_x'],
  ['snake_case_name, 2 * 3 * 4, `__init__`', 'snake_case_name, 2 * 3 * 4, __init__'],
])('makes %s plain', (markdown, expected) => expect(plainText(markdown)).toBe(expected));

test('takes no longer for marks that never close', () => {
  // The thread's own time, which does not grow while others have the processor.
  const started = process.threadCpuUsage();
  // A pattern that searched to the end from each of the 50,000 openings would take quadratic time.
  for (const mark of ['[', '[a](', '[[a|', '**a ', '_a ', '`']) plainText(mark.repeat(50_000));
  // The usage is in microseconds, so all six marks together get two seconds.
  expect(process.threadCpuUsage(started).user / 1000).toBeLessThan(2000);
});
