import { TestBed } from '@angular/core/testing';
import type { UpdateState } from '@corvelane/shared/bridge/system';
import { BRIDGE } from '../bridge.ts';
import { UpdatesService } from './updates-service.ts';

async function start(first: Promise<UpdateState>) {
  let push = (_state: UpdateState): void => {};
  const installUpdate = vi.fn(async () => {});
  const onUpdateState = (hear: typeof push) => {
    push = hear;
    return () => {};
  };
  TestBed.configureTestingModule({
    providers: [{ provide: BRIDGE, useValue: { updateState: () => first, onUpdateState, installUpdate } }],
  });
  const updates = TestBed.inject(UpdatesService);
  return { updates, push: (state: UpdateState) => push(state), installUpdate };
}

test('the pill follows the shell, and shows the download to whoever asked', async () => {
  const { updates, push, installUpdate } = await start(Promise.reject(new Error('no')));
  expect(updates.pill()).toBeNull();
  push({ status: 'available' });
  expect(updates.pill()).toBe('available');
  updates.engage();
  updates.install();
  expect([updates.pill(), installUpdate.mock.calls.length]).toEqual(['downloading', 0]);
  push({ status: 'error', message: 'offline' });
  push({ status: 'available' });
  expect(updates.pill()).toBe('available');
  push({ status: 'ready', version: '1.2.0' });
  updates.install();
  expect([updates.pill(), updates.version(), installUpdate.mock.calls.length]).toEqual(['ready', '1.2.0', 1]);
});

test('a state that is pushed counts more than a late answer', async () => {
  const answer = Promise.withResolvers<UpdateState>();
  const { updates, push } = await start(answer.promise);
  push({ status: 'ready', version: '2' });
  answer.resolve({ status: 'idle' });
  await answer.promise;
  await Promise.resolve();
  expect(updates.pill()).toBe('ready');
});
