import { askChoice, openOutside, type BrowserHost } from '@corvelane/desktop';
import { patchPointer } from '../files/app-pointer.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { bridgeScript, openMainWindow } from './main-window.ts';
import { UNRESPONSIVE_BUTTONS, WindowRecovery } from './recovery.ts';
import { startupBackground } from './startup-background.ts';

const BROWSER_END_MS = 10_000;

/** Opens the window, with every channel in place before its first page. */
export async function showMainWindow(
  shell: Shell,
  parts: readonly ShellPart[],
  starting: Promise<BrowserHost>,
): Promise<void> {
  const { ending, pointer, workspace } = shell;
  const bridge = bridgeScript(); // made while the browser comes up
  const browser = await starting;
  ending.add('browser', () => browser.end(), BROWSER_END_MS);
  const window = await openMainWindow(browser, pointer, bridge, shell.mayEnd);
  const recovery = new WindowRecovery({
    window,
    showApp: (fragment) => window.show('index.html', fragment),
    showErrorPage: () => window.show('stopped.html'),
    ask: (signal) =>
      askChoice({
        title: 'Corvelane',
        text: 'Corvelane is not responding',
        buttons: UNRESPONSIVE_BUTTONS,
        usual: 0,
        escape: 0,
        over: window,
        signal,
      }),
  });
  shell.main = { browser, window, recovery };
  for (const part of parts) part.channels?.(window.wire);
  // First by itself: it saves what there is, which a browser that ends at once would not wait for.
  ending.add('window', () => window.close());
  window.onLeave((address) => void openOutside(address));
  window.onClosed(() => void shell.quit());
  recovery.load();

  const background = await startupBackground(workspace.path, () => browser.darkMode());
  window.setBackground(background);
  if (pointer.read().startupBackground !== background) patchPointer(pointer, { startupBackground: background });
}
