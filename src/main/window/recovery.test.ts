/*
 * Drives the recovery through a fake window, whose trouble and responding handlers are caught in
 * variables so that a test can call them at will. Fake timers stand for the ready timeout and the
 * deferred reload, and the pages asked for are collected in order. Each test begins with one load
 * already under way.
 */
import type { Trouble } from '@corvelane/desktop';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { READY_TIMEOUT_MS, WindowRecovery } from './recovery.ts';

/** What follows from trouble comes a moment after it. */
const LATE = READY_TIMEOUT_MS + 1;
const CRASH: Trouble = { kind: 'page-ended', how: 'crashed' };
let shown: string[];
let answer: (button: number) => void;
let signal: AbortSignal;
let recovery: WindowRecovery;
let trouble: (trouble: Trouble) => void;
let respond: (responding: boolean) => void;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  shown = [];
  recovery = new WindowRecovery({
    window: {
      open: true,
      onTrouble: (hear) => ((trouble = hear), () => {}),
      onResponding: (hear) => ((respond = hear), () => {}),
      // Ending the page reports a crash before it resolves, which the recovery has to recognise as
      // its own doing.
      endPage: async () => trouble(CRASH),
    },
    showApp: async (fragment) => void shown.push(`app${fragment}`),
    showErrorPage: async () => void shown.push('error page'),
    ask: (given) => {
      signal = given;
      // Stays open until a test calls answer with the number of a button.
      return new Promise((resolve) => (answer = resolve));
    },
  });
  recovery.load('/page/a');
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a page that never reports is loaded again once, and then the error page comes', async () => {
  await vi.advanceTimersByTimeAsync(LATE);
  expect([shown, recovery.recovered]).toEqual([['app/page/a', 'app'], true]);
  await vi.advanceTimersByTimeAsync(LATE);
  // The error page is already showing, so this is logged and leads to no further page.
  trouble({ kind: 'load-failed', code: 'ERR_FAILED' });
  await vi.advanceTimersByTimeAsync(LATE);
  expect(shown).toEqual(['app/page/a', 'app', 'error page']);
  // A recovery asked for by hand still works after the one automatic reload is used up.
  recovery.recover(); // the button of the error page
  expect(shown.at(-1)).toBe('app');
});

test('a page that is ready may take its time, and may still crash', async () => {
  recovery.ready();
  await vi.advanceTimersByTimeAsync(2 * LATE);
  expect(shown).toHaveLength(1);
  trouble({ kind: 'load-failed', code: 'ERR_FAILED' });
  // Second trouble of the same load: it is ignored, so one reload follows and not the error page.
  trouble(CRASH);
  await vi.advanceTimersByTimeAsync(1);
  expect(shown).toEqual(['app/page/a', 'app']);
});

test('a hung page is ended when the person wants that, which is no trouble', async () => {
  recovery.ready();
  // The question is asked within this call, so signal and answer are set when it returns.
  respond(false);
  answer(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(shown).toEqual(['app/page/a', 'app']);
  expect(console.warn).not.toHaveBeenCalled();
});

test('the question goes when the page comes back', async () => {
  recovery.ready();
  respond(false);
  respond(true);
  expect(signal.aborted).toBe(true);
  // Pressing Reload after the question was withdrawn must have no effect.
  answer(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(shown).toHaveLength(1);
});
