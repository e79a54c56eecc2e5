import { computed, signal } from '@angular/core';
import type { EngineClient, Registration, RegistrationSubject } from '@corvelane/protocol';
import { liveRegistration, onInTheCloud } from './shown-as-on.ts';

export type Registrations = ReturnType<typeof registrations>;

/** The work that the person approved to run in the cloud. */
export function registrations(client: EngineClient) {
  const known = signal<Registration[] | null>(null);
  const listed = computed(() => known() ?? []);
  return {
    registrations: listed,
    registrationsKnown: computed(() => known() !== null),
    /** Null until they were read. */
    knownRegistrations: known.asReadonly(),
    registrationOf: (subjectId: string) => liveRegistration(listed(), subjectId),
    onInTheCloud: (subjectId: string) => onInTheCloud(known(), subjectId),
    refreshRegistrations: async (): Promise<void> => {
      try {
        known.set((await client['registration.list']({})).registrations);
      } catch (error) {
        // Cloud work stays as it was last shown.
        console.warn('the cloud registrations could not be read', error);
      }
    },
    forgetRegistrations: (subjectId: string): void =>
      known.update((entries) => entries && entries.filter((entry) => entry.subjectId !== subjectId)),
    registrationTerms: (subject: RegistrationSubject) => client['registration.terms'](subject),
  };
}
