import { InjectionToken, type Signal, signal } from '@angular/core';
import type { ProfileSettings } from '@corvelane/protocol';

/** The person as this device's settings know them. */
export interface LocalProfile {
  /** The settings have been read. */
  readonly loaded: Signal<boolean>;
  readonly name: Signal<string>;
  readonly role: Signal<string>;
  readonly email: Signal<string>;
  setProfile(profile: Partial<ProfileSettings>): void;
}

/** The window's settings provide it. Until they do, there is nothing to compare an account with. */
export const LOCAL_PROFILE = new InjectionToken<LocalProfile>('local profile', {
  factory: () => {
    const empty = signal('').asReadonly();
    return { loaded: signal(false).asReadonly(), name: empty, role: empty, email: empty, setProfile() {} };
  },
});
