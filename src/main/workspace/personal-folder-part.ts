/*
 * Serves three IPC channels. One makes sure that the personal folder exists before it opens it;
 * the other two read and record, by account id, that an import was declined. The ids are kept in
 * the app pointer, so the answer outlasts this run.
 */
import { openFile } from '@corvelane/desktop';
import { patchPointer } from '../files/app-pointer.ts';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { ensurePersonalRoot } from './personal-root.ts';

/** The person's own folder, and whether each account was refused a copy of it. */
export function personalFolderPart({ personalRoot, pointer, account }: Shell): ShellPart {
  const declined = (): string[] => pointer.read().personalImportDeclined ?? [];
  return {
    channels(wire) {
      handleIpc(wire, 'personalFolder.open', async () => {
        await ensurePersonalRoot(personalRoot);
        await openFile(personalRoot);
      });
      handleIpc(wire, 'personalFolder.importDeclined', () => {
        const user = account.user();
        return user !== null && declined().includes(user.id);
      });
      handleIpc(wire, 'personalFolder.declineImport', () => {
        const user = account.user();
        // Signed out there is no id to record, and an id that is listed already is not added
        // twice.
        if (!user || declined().includes(user.id)) return;
        patchPointer(pointer, { personalImportDeclined: [...declined(), user.id] });
      });
    },
  };
}
