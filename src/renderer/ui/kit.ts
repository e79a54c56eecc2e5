import { OVERLAY_DEFAULT_CONFIG } from '@angular/cdk/overlay';
import { type EnvironmentProviders, makeEnvironmentProviders } from '@angular/core';

/** What the kit needs of the application: layers stand in one container, so that toasts can stay above dialogs. */
export const provideKit = (): EnvironmentProviders =>
  makeEnvironmentProviders([{ provide: OVERLAY_DEFAULT_CONFIG, useValue: { usePopover: false } }]);
