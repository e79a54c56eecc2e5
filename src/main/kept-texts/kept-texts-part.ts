import { join } from 'node:path';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { askBeforeLoss } from '../window/ask-before-loss.ts';
import { KeptTextStore } from './store.ts';

/** Texts that are in no file yet. */
export function keptTextsPart(shell: Shell): ShellPart {
  const texts = new KeptTextStore(join(shell.userData, 'kept-texts'));
  const mayLose = askBeforeLoss(shell);
  shell.ending.add('the kept texts', () => texts.flush());
  return {
    channels(wire) {
      handleIpc(wire, 'keptTexts.list', (workspace) => texts.list(workspace));
      handleIpc(wire, 'keptTexts.keep', (text) => texts.keep(text));
      handleIpc(wire, 'keptTexts.drop', (workspace, id) => texts.drop(workspace, id));
    },
    async mayEnd() {
      await texts.flush(); // there may be room by now
      return mayLose(texts.nowhere());
    },
  };
}
