import type { Type } from '@angular/core';

/** One theme of the kit: a component that shows its pieces in every state. */
interface GallerySection {
  title: string;
  /** How many of the twelve columns it takes. */
  span: 4 | 6 | 8 | 12;
  load: () => Promise<Type<unknown>>;
}

export const SECTIONS: readonly GallerySection[] = [
  { title: 'Colour', span: 12, load: () => import('./colour.ts').then((m) => m.ColourSection) },
  { title: 'Buttons', span: 8, load: () => import('./buttons.ts').then((m) => m.ButtonsSection) },
  { title: 'Choices', span: 4, load: () => import('./choices.ts').then((m) => m.ChoicesSection) },
  { title: 'Fields', span: 12, load: () => import('./fields.ts').then((m) => m.FieldsSection) },
  { title: 'Marks', span: 8, load: () => import('./marks.ts').then((m) => m.MarksSection) },
  { title: 'Notes', span: 4, load: () => import('./notes.ts').then((m) => m.NotesSection) },
  { title: 'Settings', span: 6, load: () => import('./settings.ts').then((m) => m.SettingsGallery) },
  { title: 'Lists', span: 6, load: () => import('./lists.ts').then((m) => m.ListsSection) },
  { title: 'Services', span: 12, load: () => import('./services.ts').then((m) => m.ServicesSection) },
  { title: 'Conversation', span: 12, load: () => import('./chat.ts').then((m) => m.ChatSection) },
  { title: 'Floating', span: 12, load: () => import('./layers.ts').then((m) => m.LayersSection) },
  { title: 'Choosing', span: 12, load: () => import('./choosing.ts').then((m) => m.ChoosingSection) },
  { title: 'Finding the way', span: 12, load: () => import('./navigation.ts').then((m) => m.NavigationSection) },
  { title: 'Rows', span: 12, load: () => import('./rows.ts').then((m) => m.RowsSection) },
  { title: 'Settling', span: 12, load: () => import('./settling.ts').then((m) => m.SettlingSection) },
  { title: 'Writing', span: 12, load: () => import('./editor.ts').then((m) => m.EditorSection) },
];
