/*
 * Checks which missing words an account excuses and which it counts as lost. The times are given
 * by hand instead of read from the clock, so the outcome depends on nothing but these numbers and
 * the order of the calls.
 */
import { expect, test } from 'vitest';
import { Account, type Writer } from './account.ts';

// The engine is killed at 10 s, and with some the window at 12 s.
test.each<[Writer, number, 'lives' | 'does not live', number]>([
  ['person', 9000, 'does not live', 0],
  ['editor', 11_000, 'does not live', 0],
  ['person', 7900, 'does not live', 1],
  ['person', 12_100, 'does not live', 1],
  ['person', 9000, 'lives', 1],
  ['person', 11_000, 'lives', 1],
  ['agent', 9000, 'does not live', 1],
  ['program', 11_000, 'does not live', 1],
])(
  'a missing word of the %s at %i ms, whose window %s until the engine is back, counts as %i lost',
  (writer, at, window, lost) => {
    const account = new Account();
    const word = account.next(writer);
    account.wrote(writer, word, at);
    account.engineKilled(10_000);
    if (window === 'lives') account.engineBack();
    // The word is passed as heard, which rules out the excuse that it was on its way. Without
    // that, the person's word at 11,000 with a living window would be excused, as it is less than
    // 2000 ms older than this kill.
    account.windowKilled(word, 12_000);
    expect(account.settle([]).lost).toHaveLength(lost);
  },
);

test('a word that was on its way when its window was killed may be missing, one that the engine passed on may not', () => {
  const account = new Account();
  const [long, heard, underway] = [6000, 9990, 9995].map((at) => {
    const word = account.next('person');
    account.wrote('person', word, at);
    return word;
  });
  account.windowKilled(heard!, 10_000);
  expect(account.settle([]).lost.map(({ word }) => word)).toEqual([long, heard]);
  // Nothing parts the words here, yet the full stop that ends each of them keeps them distinct.
  expect(account.settle([`${long}${heard}${underway}`]).lost).toEqual([]);
});

test('an engine that was late with its answers may have been as late with writing', () => {
  const account = new Account();
  account.wrote('person', account.next('person'), 7200);
  // It took 4000 ms, but at 3000, which is too long before the kill to count. The 700 ms of the
  // next one do count, so the limit is 10,000 - 2000 - 700 = 7300: the word at 7200 is lost, the
  // one at 7400 excused.
  account.answered(4000, 3000);
  account.answered(700, 8000);
  account.wrote('person', account.next('person'), 7400);
  account.engineKilled(10_000);
  account.windowKilled(null, 11_000);
  expect(account.settle([]).lost.map(({ at }) => at)).toEqual([7200]);
});
