import { computed, signal } from '@angular/core';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { errorSentence } from '../app/failure-sentences.ts';
import type { ToastService } from '../ui/overlays/toast.ts';

/** What a person changes on one screen, sent in the order in which it was done. Nothing that was done is dropped. */
export function changeRunner(toast: Pick<ToastService, 'error'>) {
  const underWay = signal(0);
  const order = new Mutex();
  return {
    busy: computed(() => underWay() > 0),
    /** Never fails: the person reads why it did not work, and `undo` brings the screen in line. */
    run: async (work: () => Promise<unknown>, undo?: () => unknown): Promise<void> => {
      underWay.update((count) => count + 1);
      try {
        await order.run(work);
      } catch (error) {
        undo?.();
        toast.error(errorSentence(error));
      } finally {
        underWay.update((count) => count - 1);
      }
    },
  };
}
