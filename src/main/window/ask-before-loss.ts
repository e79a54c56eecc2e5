import { askChoice } from '@corvelane/desktop';
import type { Shell } from '../shell.ts';

/** Asks before the application ends with something that is on no disk, until the person has given it up. */
export function askBeforeLoss(shell: Pick<Shell, 'main'>): (names: readonly string[]) => Promise<boolean> {
  let isGivenUp = false;
  return async ([name]) => {
    if (name === undefined || isGivenUp) return true;
    const answer = await askChoice({
      title: 'Corvelane',
      text: `“${name}” is saved nowhere yet, and this device is full.`,
      buttons: ['Stay', 'Close and lose it'],
      usual: 0,
      escape: 0,
      ...(shell.main && { over: shell.main.window }),
    });
    isGivenUp = answer === 1;
    return isGivenUp;
  };
}
