import { DestroyRef, effect, inject, type Signal, signal, untracked } from '@angular/core';
import type { EngineEvent, EngineEventType } from '@corvelane/protocol/ipc/events';
import { inBackground, turns } from './connection/reads.ts';
import { EngineService } from './engine-service.ts';

/** The events of a burst are served by one read. */
const BURST_MS = 100;

type LiveRead<T> = Signal<T | undefined> & { readonly reload: () => void };

/**
 * What a screen shows of the workspace, undefined until it was read. It is read again when a signal changes that `read`
 * asks before it first waits, after the events named (or those that a function picks), and when the engine has come
 * back. Until the new answer is there the old one stays, also when reading fails.
 */
export function liveRead<T>(
  read: () => Promise<T>,
  after: readonly EngineEventType[] | ((event: EngineEvent) => boolean) = [],
): LiveRead<T> {
  const engine = inject(EngineService);
  const value = signal<T | undefined>(undefined);
  const asked = signal(0);
  const begin = turns();
  const reload = (): void => asked.update((times) => times + 1);

  effect(() => {
    asked();
    if (!engine.connectionId()) return;
    const isNewest = begin();
    const answer = read();
    untracked(() => {
      const take = async (): Promise<void> => {
        const fresh = await answer;
        if (isNewest()) value.set(fresh);
      };
      inBackground('Reading what a screen shows', take());
    });
  });

  const concerns = typeof after === 'function' ? after : ({ type }: EngineEvent) => after.includes(type);
  let scheduled: ReturnType<typeof setTimeout> | undefined;
  const stop = engine.onEngineEvent((event) => {
    if (!concerns(event)) return;
    scheduled ??= setTimeout(() => {
      scheduled = undefined;
      reload();
    }, BURST_MS);
  });
  inject(DestroyRef).onDestroy(() => {
    stop();
    clearTimeout(scheduled);
    // An answer on its way is nobody's any more.
    begin();
  });
  return Object.assign(value.asReadonly(), { reload });
}
