import { join } from 'node:path';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { KeptTextStore } from './store.ts';

/** Texts that are in no file yet. */
export function keptTextsPart({ userData, ending }: Shell): ShellPart {
  const texts = new KeptTextStore(join(userData, 'kept-texts'));
  ending.add('the kept texts', () => texts.flush());
  return {
    channels(wire) {
      handleIpc(wire, 'keptTexts.list', (workspace) => texts.list(workspace));
      handleIpc(wire, 'keptTexts.keep', (text) => texts.keep(text));
      handleIpc(wire, 'keptTexts.drop', (workspace, id) => texts.drop(workspace, id));
    },
  };
}
