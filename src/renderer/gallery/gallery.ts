import { NgComponentOutlet } from '@angular/common';
import { Component, resource } from '@angular/core';
import { SECTIONS } from './sections.ts';

/** Every piece of the kit in every state, to look at and to test. Only development builds have it. */
@Component({
  selector: 'cvl-gallery',
  imports: [NgComponentOutlet],
  host: { class: 'block h-full overflow-auto' },
  template: `
    <main class="grid grid-cols-12 items-start gap-x-8 gap-y-9 px-12 py-10">
      @for (section of sections.value(); track section.title) {
        <section class="grid content-start gap-3 border-t pt-3" [style.grid-column]="'span ' + section.span">
          <h2 class="mb-1 font-semibold">{{ section.title }}</h2>
          <ng-container *ngComponentOutlet="section.component" />
        </section>
      }
    </main>
  `,
})
export class Gallery {
  protected readonly sections = resource({
    loader: () => Promise.all(SECTIONS.map(async (section) => ({ ...section, component: await section.load() }))),
  });
}
