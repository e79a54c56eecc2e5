import { InjectionToken, type InputSignal, type Signal, signal, type Type } from '@angular/core';
import type { TemplateIndexEntry } from '@corvelane/protocol';

export interface TemplatesAtHome {
  /** What the catalog puts first; empty until it is known. */
  readonly featured: Signal<readonly TemplateIndexEntry[]>;
  /** Undefined for a template that the catalog does not have. */
  nameOf(id: string): string | undefined;
  /** Shows an entry, and opens its page. */
  readonly card: Type<{ entry: InputSignal<TemplateIndexEntry> }> | null;
}

/** Whoever holds the catalog of templates provides it. */
export const TEMPLATES_AT_HOME = new InjectionToken<TemplatesAtHome>('templates at home', {
  factory: () => ({ featured: signal([]), nameOf: () => undefined, card: null }),
});
