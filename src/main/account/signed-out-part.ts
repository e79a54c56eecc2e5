/*
 * Binds the account, cloud and settings channels to fixed answers that need no network and keep no
 * state. The cloud channels are the same ones that cloudPart serves, so the page can ask without
 * knowing which part is in place. Only signing in does more than answer: it reports a failure to
 * the main window.
 */
import { handleIpc, onIpc, tellPage } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';

const SIGNED_OUT = { user: null, signInFailed: false };
const REFUSED = { refused: 'signed_out' };

/** There is no account service to sign in to yet: everything of the account answers as it does for nobody. */
export const signedOutPart = (shell: Shell): ShellPart => ({
  channels(wire) {
    handleIpc(wire, 'account.state', () => SIGNED_OUT);
    handleIpc(wire, 'account.signOut', () => SIGNED_OUT);
    handleIpc(wire, 'account.signIn', () => {
      // The failure travels as a state change, not as the answer to the request. Without a main
      // window nobody is told.
      if (shell.main) tellPage(shell.main.window.wire, 'account.stateChanged', { ...SIGNED_OUT, signInFailed: true });
    });
    handleIpc(wire, 'account.updateProfile', () => ({ saved: false as const, code: 'UNREACHABLE' }));
    handleIpc(wire, 'account.manage', () => {});
    handleIpc(wire, 'cloud.workspaces', () => []);
    handleIpc(wire, 'cloud.createWorkspace', () => REFUSED);
    handleIpc(wire, 'cloud.renameWorkspace', () => REFUSED);
    handleIpc(wire, 'cloud.deleteWorkspace', () => REFUSED);
    handleIpc(wire, 'cloud.openWorkspace', () => ({ error: 'Sign in to open this workspace.' }));
    handleIpc(wire, 'cloud.providerKeys', () => REFUSED);
    handleIpc(wire, 'cloud.setProviderKey', () => REFUSED);
    handleIpc(wire, 'cloud.sendProviderKey', () => REFUSED);
    handleIpc(wire, 'cloud.removeProviderKey', () => REFUSED);
    handleIpc(wire, 'settingsSync.pull', () => ({ kind: 'unavailable' as const }));
    // Changes are dropped here and not kept for a later sign-in.
    onIpc(wire, 'settingsSync.changed', () => {});
  },
});
