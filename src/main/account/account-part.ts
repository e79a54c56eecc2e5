import { hostname } from 'node:os';
import { openOutside, takeLinks } from '@corvelane/desktop';
import { deviceLabel } from '../engine/device-label.ts';
import { handleIpc, onIpc, tellPage } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { linkIn, USER_DATA_FLAG } from '../start/launch.ts';
import { followPerson } from './follow-person.ts';
import { createSettingsSync } from './settings-sync.ts';

/** Starting another program holds this process up, which by then has given the window its first page. */
const FIRST_PAGE_MS = 1000;

/** The person's account: signing in through the browser, and the settings that follow the person. */
export function accountPart(shell: Shell): ShellPart {
  const { account, endpoints, launchArgs, userData } = shell;
  const { scheme, site } = endpoints;
  const sync = createSettingsSync(account.settings, () => void account.refresh());
  const forEngine = () => ({
    cloudSession: account.cloudSession(),
    deviceName: deviceLabel(account.deviceName() ?? hostname()),
  });
  const hasGone = followPerson(account);
  let engineKnows = JSON.stringify(forEngine());

  function takeLink(args: readonly string[]): boolean {
    const link = linkIn(args, scheme);
    if (link) void account.finishSignIn(link);
    return link !== null;
  }

  return {
    secrets: forEngine,
    accountChanged(state) {
      if (hasGone(state)) sync.forget();

      // It asks all providers for their models again, which must not happen whenever a window gets the focus.
      const now = JSON.stringify(forEngine());
      if (now !== engineKnows) void shell.pushSecrets();
      engineKnows = now;
      if (shell.main?.window.open) tellPage(shell.main.window.wire, 'account.stateChanged', state);
    },
    channels(wire) {
      handleIpc(wire, 'account.state', account.state);
      handleIpc(wire, 'account.signIn', () => account.openSignIn());
      handleIpc(wire, 'account.signOut', () => account.signOut());
      handleIpc(wire, 'account.updateProfile', (change) => account.updateProfile(change));
      handleIpc(wire, 'account.manage', async () => {
        if (!(await openOutside(site))) throw new Error('No browser could be opened.');
      });
      onIpc(wire, 'settingsSync.changed', (changes) => sync.changed(changes));
      handleIpc(wire, 'settingsSync.pull', () => sync.pull());

      shell.main?.window.onFocus(() => void account.refresh());
      setTimeout(() => void claimScheme(scheme, userData), FIRST_PAGE_MS).unref();
      if (!takeLink(launchArgs)) void account.refresh();
    },
    nextLaunch: (args) => void takeLink(args),
  };
}

/** Has the system give us the links by which the browser hands a sign-in back, to this run if it still lasts. */
async function claimScheme(scheme: string, userData: string): Promise<void> {
  const script = process.argv[1];
  const command = [process.execPath, ...process.execArgv, script ?? '', USER_DATA_FLAG + userData];
  const claimed = script !== undefined && (await takeLinks(scheme, command).catch(() => false));
  if (!claimed) console.warn(`account: could not register ${scheme}: links, so a browser sign-in cannot return`);
}
