import { computed, inject, Service, signal, type Signal } from '@angular/core';
import type { Persona, Registration, RegistrationSubject } from '@corvelane/protocol';
import { EXTERNAL_AGENT_LABELS, externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import { EngineService } from '../../app/engine/engine-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { nextDueAt, pauseNote } from './cloud-work.ts';

export interface CloudWorkItem {
  subject: RegistrationSubject;
  name: string;
  persona: Persona | null;
  /** Its own page says that it runs in the cloud. */
  marked?: boolean;
}

const SIGNED_OUT = 'Sign in to run this in the cloud.';

/** Where scheduled work runs, in words. While there is no account to sign in to, nothing new goes to the cloud. */
@Service()
export class CloudRunsService {
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #toast = inject(ToastService);

  /** Why the cloud cannot be offered now. */
  readonly unavailable: Signal<string | null> = signal(SIGNED_OUT);
  readonly offered = computed(() => this.unavailable() === null);

  pausedInCloud(subjectId: string): boolean {
    return this.#engine.registrationOf(subjectId)?.status === 'paused';
  }

  /** Why a run asked for now cannot run in the cloud; null for work of this device. */
  runNowBlocked(subjectId: string, marked: boolean): string | null {
    return marked || this.#engine.registrationOf(subjectId) ? SIGNED_OUT : null;
  }

  /** Why the agent's work can never run in the cloud. */
  deviceOnly(persona: Persona | null): string | null {
    const program = externalAgentOf(persona?.model ?? this.#settings.defaultModel());
    return program && `Agents on a ${EXTERNAL_AGENT_LABELS[program].plan} subscription only run on this device.`;
  }

  runsOn(registration: Registration | null): string | null {
    if (!registration || registration.status === 'ended') return 'Runs on this device';
    if (registration.status === 'paused') return null;
    return registration.scheduler === 'cloud' ? 'Runs in the cloud' : 'Runs on this device until the cloud takes over';
  }

  /** Whether the person was asked. */
  offer(_item: CloudWorkItem): boolean {
    return false;
  }

  switchFor(item: () => CloudWorkItem | null, dueHere: () => string | null) {
    const registration = computed(() => {
      const subjectId = item()?.subject.subjectId;
      return subjectId === undefined ? null : this.#engine.registrationOf(subjectId);
    });
    const personaId = (): string => item()?.persona?.id ?? '';
    return {
      registration,
      inCloud: computed(() => registration() !== null),
      on: computed(() => item()?.marked ?? false),
      deviceOnly: computed(() => this.deviceOnly(item()?.persona ?? null)),
      pauseNote: computed(() => {
        const held = registration();
        return held && pauseNote(held, this.#engine.agentName(personaId()));
      }),
      runsOn: computed(() => this.runsOn(registration())),
      nextDueAt: computed(() => nextDueAt(registration(), dueHere())),
      set: (_on: boolean): void => this.#toast.error('Sign in to change where this runs.'),
    };
  }
}
