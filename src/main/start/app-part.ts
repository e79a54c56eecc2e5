/*
 * Tells the page where it runs, records that the person has been set up, and makes the
 * installation forget the person on a reset. Whether onboarding is needed is worked out anew at
 * each question from the workspace and the pointer, so completing it takes no more than writing
 * the time there.
 */
import { rm } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import { join } from 'node:path';
import { ACCOUNT_FILE } from '../account/account-storage.ts';
import { patchPointer } from '../files/app-pointer.ts';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { defaultWorkspacePath } from './folders.ts';
import { appVersion, isPackaged } from './identity.ts';

/** Everything that makes this device know the person; what belongs to the installation stays. */
const FORGOTTEN = ['secrets.json', ACCOUNT_FILE, 'provider-urls.json', 'connectors.json', 'connectors', 'app.json'];

/**
 * Either gap is enough: even with a workspace open, the person counts as new while the pointer
 * holds no onboarding.
 */
export const needsOnboarding = ({ workspace, pointer }: Pick<Shell, 'workspace' | 'pointer'>): boolean =>
  workspace.path === null || pointer.read().onboarding === undefined;

/** What the page learns first, and the two moments at which the application is new: set up, and reset. */
export function appPart(shell: Shell): ShellPart {
  const { workspace, pointer, vault, userData, personalRoot } = shell;
  return {
    channels(wire) {
      handleIpc(wire, 'app-state', () => ({
        workspacePath: workspace.path,
        workspacePinned: workspace.pinned,
        needsOnboarding: needsOnboarding(shell),
        defaultWorkspacePath: defaultWorkspacePath(),
        homeDir: homedir(),
        personalRoot,
        windowRecovered: shell.main?.recovery.recovered ?? false,
        userName: userInfo().username,
        version: appVersion,
        isPackaged,
        runtime: { desktop: appVersion, browser: shell.main?.browser.version ?? '', node: process.versions.node },
      }));
      handleIpc(wire, 'onboarding.complete', () => {
        patchPointer(pointer, { onboarding: { completedAt: new Date().toISOString() } });
      });
      handleIpc(wire, 'reset-app', async () => {
        // Secrets held only in memory would outlast the deletion of the files.
        vault.clearSession();
        // A file that cannot be deleted is logged and passed over, so the others still go; a
        // missing one is no error.
        for (const name of FORGOTTEN) {
          await rm(join(userData, name), { recursive: true, force: true }).catch((error: unknown) =>
            console.error(`could not delete ${name}`, error),
          );
        }
        // Comes last, because the next run starts at once and would find whatever was not yet
        // deleted.
        await shell.startOver();
      });
    },
  };
}
