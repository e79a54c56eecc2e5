import { InjectionToken, type Signal, signal } from '@angular/core';

/** How many things wait for the person. Whoever keeps the inbox provides it. */
export const INBOX_COUNT = new InjectionToken<Signal<number>>('inbox count', { factory: () => signal(0) });
