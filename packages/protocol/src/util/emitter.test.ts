/*
 * Checks how `Emitter` treats failing, repeated, leaving and arriving listeners by telling two
 * events and comparing all that was heard and logged.
 */
import { expect, test, vi } from 'vitest';
import { Emitter } from './emitter.ts';

test('a listener that fails is logged, and harms neither those after it nor the teller', () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const failure = new Error('no');
  const emitter = new Emitter<string>('the news was not taken');
  const heard: string[] = [];
  emitter.on(() => {
    throw failure;
  });
  // Added twice below. Each `on` makes an entry of its own, so "one" is heard twice, and `stop`
  // ends only the first entry.
  const hear = (news: string): void => void heard.push(news);
  const stop = emitter.on(hear);
  emitter.on(hear);
  // Who comes while others are told hears only what is told from then on.
  const stopOnce = emitter.on(() => {
    stopOnce();
    emitter.on((news) => heard.push(`later ${news}`));
  });

  emitter.emit('one');
  stop();
  emitter.emit('two');
  expect(heard).toEqual(['one', 'one', 'two', 'later two']);
  // The failing listener stays on the list, so it is logged once for each event.
  expect(log.mock.calls).toEqual([
    ['the news was not taken', failure],
    ['the news was not taken', failure],
  ]);
  log.mockRestore();
});
