import type { Type } from '@angular/core';
import type { UiStateService } from './navigation/ui-state-service.ts';

export type Load = () => Promise<Type<unknown>>;

// What the window shows around its screens, one line each. Null stands for a part that is still to come.

/** Components without inputs, which fill the place that they are given. */
export const parts = {
  sidebar: null,
  rightPanel: null,
  syncStatus: null,
  /** Has the output `finished`. */
  onboarding: null,
} satisfies Record<string, Load | null> as Record<'sidebar' | 'rightPanel' | 'syncStatus' | 'onboarding', Load | null>;

/** Dialogs over every screen. Each is loaded when it is first wanted, and from then on shows and hides itself. */
export const overlays: readonly { wanted: (ui: UiStateService) => boolean; load: Load | null }[] = [
  { wanted: (ui) => ui.searchOpen(), load: null },
  { wanted: (ui) => ui.moveRequest() !== null, load: null },
];
