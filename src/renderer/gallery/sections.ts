import type { Type } from '@angular/core';

/** One theme of the kit: a component that shows its pieces in every state. */
export interface GallerySection {
  title: string;
  /** How many of the twelve columns it takes. */
  span: 4 | 6 | 8 | 12;
  load: () => Promise<Type<unknown>>;
}

export const SECTIONS: readonly GallerySection[] = [
  { title: 'Colour', span: 12, load: () => import('./colour.ts').then((m) => m.ColourSection) },
];
