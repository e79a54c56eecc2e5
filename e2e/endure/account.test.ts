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
    account.wrote(writer, account.next(writer), at);
    account.engineKilled(10_000);
    if (window === 'lives') account.engineBack();
    account.windowKilled(12_000);
    expect(account.settle([]).lost).toHaveLength(lost);
  },
);
