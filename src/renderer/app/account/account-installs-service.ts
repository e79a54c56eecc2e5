/*
 * Builds the account's list of installs once for the injector, from the engine, the themes
 * installed here and the bridge that sends changes. The sign-in check reads the `user` signal when
 * called, so offers computed from it follow each sign-in and sign-out.
 */
import { inject, InjectionToken } from '@angular/core';
import { BRIDGE } from '../bridge.ts';
import { EngineService } from '../engine/engine-service.ts';
import { InstalledThemes } from '../theme/installed-themes.ts';
import { accountInstalls } from './account-installs.ts';
import { AccountService } from './account-service.ts';

export type AccountInstallsService = ReturnType<typeof accountInstalls>;
export const AccountInstallsService = new InjectionToken<AccountInstallsService>('account installs', {
  factory: () => {
    const { user } = inject(AccountService);
    const { settingsSync } = inject(BRIDGE);
    return accountInstalls({
      engine: inject(EngineService),
      themes: inject(InstalledThemes).themes,
      isSignedIn: () => user() !== null,
      send: (changes) => settingsSync.changed(changes),
    });
  },
});
