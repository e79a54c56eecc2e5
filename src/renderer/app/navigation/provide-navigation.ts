import type { EnvironmentProviders } from '@angular/core';
import {
  provideRouter,
  type Routes,
  withComponentInputBinding,
  withDisabledInitialNavigation,
  withHashLocation,
  withRouterConfig,
} from '@angular/router';

/** Screens have their address in the fragment, so that the window can be loaded again at the same place. */
export const provideNavigation = (routes: Routes): EnvironmentProviders =>
  provideRouter(
    routes,
    withHashLocation(),
    withComponentInputBinding(),
    // The window's start chooses the first screen, so that no other one is loaded on the way there.
    withDisabledInitialNavigation(),
    // Going back may be refused by a screen with unsaved edits. The history then stays whole, too.
    withRouterConfig({ canceledNavigationResolution: 'computed' }),
  );
