/*
 * Makes the settings of the window one injectable value, created at the first injection; token and
 * type share a name, so `inject(SettingsService)` is fully typed.
 */
import { DOCUMENT, inject, InjectionToken } from '@angular/core';
import { BRIDGE } from '../bridge.ts';
import { EngineService } from '../engine/engine-service.ts';
import { windowSettings } from './window-settings.ts';

/** The person's settings for the open workspace. */
export type SettingsService = ReturnType<typeof windowSettings>;
export const SettingsService = new InjectionToken<SettingsService>('settings', {
  factory: () => windowSettings(inject(EngineService), inject(BRIDGE), inject(DOCUMENT).defaultView!),
});
