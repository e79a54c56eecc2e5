import { TestBed } from '@angular/core/testing';
import { RpcError } from '@corvelane/protocol/ipc/rpc-error';
import { ToastService } from '../../ui/overlays/toast.ts';
import { GlobalErrorHandler } from './global-error-handler.ts';

const start = () => {
  vi.useFakeTimers({ now: 1_000_000 });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const shown: string[] = [];
  TestBed.configureTestingModule({
    providers: [{ provide: ToastService, useValue: { error: (message: string) => shown.push(message) } }],
  });
  return { handler: TestBed.inject(GlobalErrorHandler), shown };
};
afterEach(() => vi.useRealTimers());

const LONG = 'x'.repeat(200);

test.each<[string, unknown, string]>([
  ['a text', 'boom', 'Something went wrong: boom'],
  ['a long message', new Error(LONG), `Something went wrong: ${LONG.slice(0, 140)}…`],
  ['one that just fits', new Error(LONG.slice(0, 140)), `Something went wrong: ${LONG.slice(0, 140)}`],
  ['a known code', new RpcError('no', 'unknown_agent'), 'That agent no longer exists.'],
])('%s is told in one sentence', (_, error, expected) => {
  const { handler, shown } = start();
  handler.handleError(error);
  expect(shown).toEqual([expected]);
});

test.each<[string, [second: number, message: string][], number[]]>([
  [
    'a burst',
    [
      [0, 'a'],
      [4, 'b'],
      [6, 'c'],
    ],
    [0, 6],
  ],
  [
    'the same one again',
    [
      [0, 'a'],
      [10, 'a'],
      [29, 'a'],
      [31, 'a'],
    ],
    [0, 31],
  ],
  [
    'another one meanwhile',
    [
      [0, 'a'],
      [10, 'b'],
    ],
    [0, 10],
  ],
])('%s does not flood the window', (_, errors, told) => {
  const { handler, shown } = start();
  const seconds: number[] = [];
  for (const [second, message] of errors) {
    vi.setSystemTime(1_000_000 + second * 1000);
    handler.handleError(new Error(message));
    if (shown.length > seconds.length) seconds.push(second);
  }
  expect(seconds).toEqual(told);
});
