import { computed, effect, inject, type Signal } from '@angular/core';
import { SettingsService } from '../settings/settings-service.ts';
import type { Appearance } from './theme-service.ts';

const KEY = 'appearance';

/**
 * The person's choices; until the workspace's settings are there, those that the last window had. Without them a dark
 * window would first flash up in white.
 */
export function rememberedAppearance(): Signal<Appearance> {
  const settings = inject(SettingsService);
  const remembered = { ...settings.appearance(), ...read() };
  effect(() => {
    if (settings.loaded()) localStorage.setItem(KEY, JSON.stringify(settings.appearance()));
  });
  return computed(() => (settings.loaded() ? settings.appearance() : remembered));
}

function read(): Partial<Appearance> | null {
  try {
    return JSON.parse(localStorage.getItem(KEY) ?? 'null') as Partial<Appearance> | null;
  } catch {
    return null;
  }
}
