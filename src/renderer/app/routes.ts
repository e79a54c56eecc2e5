import type { Routes } from '@angular/router';
import { screens } from './screens.ts';

// Set by the build, which thereby leaves the gallery out of a released application.
declare const ngDevMode: unknown;

const development: Routes = ngDevMode
  ? [{ path: 'gallery', loadComponent: () => import('../gallery/gallery.ts').then((m) => m.Gallery) }]
  : [];

export const routes: Routes = [...development, ...screens, { path: '**', redirectTo: '' }];
