import {
  type ApplicationConfig,
  ErrorHandler,
  inject,
  provideAppInitializer,
  provideZonelessChangeDetection,
} from '@angular/core';
import { provideKit } from '../ui/kit.ts';
import { GlobalErrorHandler } from './errors/global-error-handler.ts';
import { provideNavigation } from './navigation/provide-navigation.ts';
import { additions } from './parts.ts';
import { appRoutes } from './screens.ts';
import { rememberedAppearance } from './theme/remembered-appearance.ts';
import { APPEARANCE, ThemeService } from './theme/theme-service.ts';

export const appConfig: ApplicationConfig = {
  providers: [
    provideZonelessChangeDetection(),
    provideNavigation(appRoutes),
    provideKit(),
    { provide: ErrorHandler, useExisting: GlobalErrorHandler },
    { provide: APPEARANCE, useFactory: rememberedAppearance },
    provideAppInitializer(() => {
      inject(ThemeService); // dresses the window before it is drawn
      inject(GlobalErrorHandler).attachWindowListeners();
    }),
    ...additions,
  ],
};
