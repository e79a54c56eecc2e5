import { NgComponentOutlet } from '@angular/common';
import { Component, computed, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, RouterLink } from '@angular/router';
import { BUILT_IN_THEMES, DEFAULT_LIGHT_THEME } from '../app/theme/built-in-themes.ts';
import { APPEARANCE, type Appearance, ThemeService } from '../app/theme/theme-service.ts';
import { Button } from '../ui/controls/button.ts';
import { SECTIONS } from './sections.ts';

/** The theme that the address names, as in /gallery#cyber. */
function appearanceOfAddress() {
  const fragment = toSignal(inject(ActivatedRoute).fragment);
  return computed<Appearance>(() => ({
    theme: 'light',
    activeTheme: fragment() ?? DEFAULT_LIGHT_THEME,
    themeVars: {},
    editorFontSize: 16,
    editorLineWidth: 'normal',
  }));
}

/** Every piece of the kit in every state, to look at and to test. Only development builds have it. */
@Component({
  selector: 'cvl-gallery',
  imports: [Button, NgComponentOutlet, RouterLink],
  providers: [{ provide: APPEARANCE, useFactory: appearanceOfAddress }, ThemeService],
  host: { class: 'block h-full overflow-auto' },
  template: `
    <main class="px-12 py-6">
      <h1 class="sr-only">Gallery</h1>
      <nav class="mb-6 flex gap-1" aria-label="Themes">
        @for (choice of themes; track choice.name) {
          <a
            cvlButton
            variant="ghost"
            size="sm"
            [routerLink]="[]"
            [fragment]="choice.name"
            [attr.aria-current]="choice.name === chosen().activeTheme || null"
            >{{ choice.label }}</a
          >
        }
      </nav>
      <div class="grid grid-cols-12 items-start gap-x-8 gap-y-9">
        @for (section of sections.value(); track section.title) {
          <section class="grid content-start gap-3 border-t pt-3" [style.grid-column]="'span ' + section.span">
            <h2 class="mb-1 font-semibold">{{ section.title }}</h2>
            <ng-container *ngComponentOutlet="section.component" />
          </section>
        }
      </div>
    </main>
  `,
})
export class Gallery {
  protected readonly theme = inject(ThemeService);
  protected readonly themes = BUILT_IN_THEMES;
  protected readonly chosen = inject(APPEARANCE);
  protected readonly sections = resource({
    loader: () => Promise.all(SECTIONS.map(async (section) => ({ ...section, component: await section.load() }))),
  });
}
