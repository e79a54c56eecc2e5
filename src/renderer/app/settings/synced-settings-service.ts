import { DOCUMENT } from '@angular/common';
import { computed, DestroyRef, effect, inject, Service, untracked } from '@angular/core';
import { AccountInstallsService } from '../account/account-installs-service.ts';
import { AccountService } from '../account/account-service.ts';
import { BRIDGE } from '../bridge.ts';
import { inBackground } from '../engine/connection/reads.ts';
import { EngineService } from '../engine/engine-service.ts';
import { builtInTheme } from '../theme/built-in-themes.ts';
import { InstalledThemes } from '../theme/installed-themes.ts';
import { settingsExchange } from './settings-exchange.ts';
import { SettingsService } from './settings-service.ts';

/** Lets the person's settings follow them from device to device, as long as they are signed in. */
@Service()
export class SyncedSettingsService {
  constructor() {
    const { user } = inject(AccountService);
    const { themes } = inject(InstalledThemes);
    const engine = inject(EngineService);
    const settings = inject(SettingsService);
    const exchange = settingsExchange({
      bridge: inject(BRIDGE).settingsSync,
      engine,
      settings,
      installs: inject(AccountInstallsService),
      isSignedIn: () => user() !== null,
      hasTheme: (name) => builtInTheme(name) !== undefined || (themes() ?? []).some((theme) => theme.name === name),
    });
    const pull = (): void => inBackground('Asking the account for settings', exchange.pull());

    const cloudWorkspaceId = computed(() => engine.cloudSyncStatus()?.workspaceId ?? null);
    effect(() => {
      cloudWorkspaceId();
      if (user() && settings.loaded() && engine.workspaceId() && themes()) untracked(pull);
    });
    effect(() => {
      if (engine.assistantSaves() > 0)
        untracked(() => inBackground('Sending how the assistant is set up', exchange.sendAssistant()));
    });

    const readFiles = (): void => inBackground('Reading the settings for files', settings.reloadFiles());
    // The first round of sync may have changed them before anybody here could hear of it.
    if (settings.loaded()) readFiles();
    const stop = engine.onEngineEvent((event) => {
      if (event.type === 'domain.approved')
        inBackground('Telling the account of an approved host', settings.grantDomain(event.domain));
      if (event.type === 'settings.changed') readFiles();
      if (event.type === 'read.marked') exchange.sendReadMark(event.resourceId, event.at);
    });
    const page = inject(DOCUMENT).defaultView!;
    const pullAgain = (): void => {
      if (user() && settings.loaded()) pull();
    };
    for (const moment of ['focus', 'online']) page.addEventListener(moment, pullAgain);
    inject(DestroyRef).onDestroy(() => {
      stop();
      for (const moment of ['focus', 'online']) page.removeEventListener(moment, pullAgain);
    });
  }
}
