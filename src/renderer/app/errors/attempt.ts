import type { WritableSignal } from '@angular/core';
import type { Toasts } from '../engine/toasts.ts';
import { errorSentence } from '../failure-sentences.ts';

interface Told {
  /** Where a failure is told: in a toast, or in a line of the screen, which is empty until then. */
  told: Pick<Toasts, 'error'> | WritableSignal<string | null>;
  /** Whether it is under way. */
  busy?: WritableSignal<boolean>;
}

/** Does what a person asked for, and tells them why it did not work. Answers whether it did. */
export async function attempt({ told, busy }: Told, work: () => Promise<unknown>): Promise<boolean> {
  const line = 'set' in told ? told : null;
  line?.set(null);
  busy?.set(true);
  try {
    await work();
    return true;
  } catch (error) {
    const sentence = errorSentence(error);
    if ('set' in told) told.set(sentence);
    else told.error(sentence);
    return false;
  } finally {
    busy?.set(false);
  }
}
