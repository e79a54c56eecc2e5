import { computed, signal } from '@angular/core';
import type { EngineClient, Registration, RegistrationSubject } from '@corvelane/protocol';
import { logged } from '../connection/reads.ts';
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
    /** When it fails, cloud work stays as it was last shown. */
    refreshRegistrations: (): Promise<void> =>
      client['registration.list']({}).then(
        (answer) => known.set(answer.registrations),
        logged('the cloud registrations could not be read'),
      ),
    forgetRegistrations: (subjectId: string): void =>
      known.update((entries) => entries && entries.filter((entry) => entry.subjectId !== subjectId)),
    registrationTerms: (subject: RegistrationSubject) => client['registration.terms'](subject),
  };
}
