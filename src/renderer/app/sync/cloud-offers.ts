import { InjectionToken, type Signal, signal } from '@angular/core';

/** What menus and settings offer of the cloud. */
export interface CloudOffers {
  /** Whether this folder could follow a cloud workspace and follows none. */
  readonly syncOffered: Signal<boolean>;
  startSync(): unknown;
  /** Null where no workspace can be opened from the cloud. */
  readonly openFromCloud: (() => unknown) | null;
}

/** Whoever connects workspaces provides it. */
export const CLOUD_OFFERS = new InjectionToken<CloudOffers>('cloud offers', {
  factory: () => ({ syncOffered: signal(false), startSync: () => {}, openFromCloud: null }),
});
