import { Component, inject } from '@angular/core';
import { RouterOutlet } from '@angular/router';
import { ThemeService } from './theme/theme-service.ts';

@Component({ selector: 'cvl-root', imports: [RouterOutlet], template: '<router-outlet />' })
export class App {
  constructor() {
    inject(ThemeService); // dresses the window before the first screen
  }
}
