import { onIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';

/** What the page says about itself. Only the window's top frame can say anything at all. */
export function windowPart(shell: Shell): ShellPart {
  return {
    channels(wire) {
      onIpc(wire, 'window-ready', () => shell.main?.recovery.ready());
      onIpc(wire, 'frame-colours', (colours) => shell.main?.window.setFrameColours(colours));
      onIpc(wire, 'reload-window', () => shell.main?.recovery.recover());
    },
    nextLaunch: () => void shell.main?.window.raise(),
  };
}
