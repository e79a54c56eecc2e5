import { OVERLAY_DEFAULT_CONFIG } from '@angular/cdk/overlay';
import {
  type EnvironmentProviders,
  inject,
  makeEnvironmentProviders,
  provideEnvironmentInitializer,
} from '@angular/core';
import { FocusKeeper } from './behaviour/focus-keeper.ts';

/** What the kit needs of the application: layers stand in one container, so that toasts can stay above dialogs. */
export const provideKit = (): EnvironmentProviders =>
  makeEnvironmentProviders([
    { provide: OVERLAY_DEFAULT_CONFIG, useValue: { usePopover: false } },
    provideEnvironmentInitializer(() => void inject(FocusKeeper)),
  ]);
