import { join } from 'node:path';
import { askChoice } from '@corvelane/desktop';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { KeptTextStore } from './store.ts';

/** Texts that are in no file yet. */
export function keptTextsPart(shell: Shell): ShellPart {
  const texts = new KeptTextStore(join(shell.userData, 'kept-texts'));
  let isGivenUp = false;
  shell.ending.add('the kept texts', () => texts.flush());
  return {
    channels(wire) {
      handleIpc(wire, 'keptTexts.list', (workspace) => texts.list(workspace));
      handleIpc(wire, 'keptTexts.keep', (text) => texts.keep(text));
      handleIpc(wire, 'keptTexts.drop', (workspace, id) => texts.drop(workspace, id));
    },
    async mayEnd() {
      await texts.flush(); // there may be room by now
      const [name] = texts.nowhere();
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
    },
  };
}
