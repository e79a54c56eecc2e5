import { computed, signal } from '@angular/core';
import type { EngineClient, Registration, RegistrationSubject } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { logged, shownInOrder } from '../connection/reads.ts';
import { liveRegistration, onInTheCloud } from './shown-as-on.ts';

export type Registrations = ReturnType<typeof registrations>['offers'];

/** The work that the person approved to run in the cloud. */
export function registrations(client: EngineClient) {
  const known = signal<Registration[] | null>(null);
  const listed = computed(() => known() ?? []);
  const read = shownInOrder(
    () => client['registration.list']({}),
    (answer) => known.set(answer.registrations),
  );
  /** When it fails, cloud work stays as it was last shown. */
  const refreshRegistrations = (): Promise<void> => read().catch(logged('the cloud registrations could not be read'));

  return {
    offers: {
      registrations: listed,
      registrationsKnown: computed(() => known() !== null),
      /** Null until they were read. */
      knownRegistrations: known.asReadonly(),
      registrationOf: (subjectId: string) => liveRegistration(listed(), subjectId),
      onInTheCloud: (subjectId: string) => onInTheCloud(known(), subjectId),
      refreshRegistrations,
      forgetRegistrations: (subjectId: string): void =>
        known.update((entries) => entries && entries.filter((entry) => entry.subjectId !== subjectId)),
      registrationTerms: (subject: RegistrationSubject) => client['registration.terms'](subject),
    },
    hears: { 'registrations.changed': () => void refreshRegistrations() },
  } satisfies Concern<object>;
}
