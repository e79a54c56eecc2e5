import type { InstallOffer } from '../../app/account/account-installs.ts';
import type { DialogService } from '../../ui/overlays/dialog.ts';
import { PluginInstallDialogComponent } from './plugin-install-dialog.ts';
import type { PluginInstallContext } from './plugin-installing.ts';
import { type ThemeImportContext, ThemeImportDialogComponent } from './theme-import-dialog.ts';

/** Lets the person install what the account lists. Answers how many were, or nothing. */
export function openOffer(
  dialogs: DialogService,
  kind: 'plugins' | 'themes',
  { key, source, fingerprint, action }: InstallOffer,
): Promise<number | undefined> {
  const from = { source, chooseFolder: action === 'choose-folder' };
  return kind === 'plugins'
    ? dialogs.open<number, PluginInstallContext>(PluginInstallDialogComponent, {
        size: 'md',
        closeButton: false,
        context: { offer: { pluginId: key, fingerprint, ...from } },
      })
    : dialogs.open<number, ThemeImportContext>(ThemeImportDialogComponent, {
        size: 'md',
        closeButton: false,
        context: { offer: { name: key, ...from } },
      });
}
