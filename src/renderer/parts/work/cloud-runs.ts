import { computed, inject, Service, signal, type Signal } from '@angular/core';
import { isRefusal, type Persona, type Registration, type RegistrationSubject } from '@corvelane/protocol';
import { AccountService } from '../../app/account/account-service.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { modelLabel as labelOfModel } from '../../ui/format/model-labels.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { chatConnectorRows } from '../chat/composer/chat-sources.ts';
import { CloudKeysService } from '../providers/cloud-keys.ts';
import { cloudGaps, deviceOnlySentence, nextDueAt, pauseNote, termsLines } from './cloud-work.ts';
import { taskChanges } from './task-changes.ts';

/** Work that is to run in the cloud. */
export interface CloudWorkItem {
  subject: RegistrationSubject;
  name: string;
  persona: Persona | null;
  /** Runs it there once, as soon as the cloud has taken it. */
  fireNow?: boolean;
  /** Its own page says that it runs in the cloud. */
  marked?: boolean;
}

const SIGNED_OUT = 'Sign in to run this in the cloud.';
const NOT_APPROVED = 'Set to run in the cloud, but not approved there. It will not run until you approve it.';

/** Where scheduled work runs, in words, and the way to the cloud and back. */
@Service()
export class CloudRunsService {
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);
  readonly #user = inject(AccountService).user;
  readonly #changes = taskChanges(this.#engine);
  /** What was asked of the cloud and is not answered yet, by subject. */
  readonly #asked = signal<ReadonlyMap<string, { on: boolean }>>(new Map());

  /** Providers for which the account holds a key. */
  readonly providers: Signal<readonly string[]> = inject(CloudKeysService).providers;
  /** Why the cloud cannot be offered now. */
  readonly unavailable: Signal<string | null> = computed(() => {
    if (!this.#user()) return SIGNED_OUT;
    return this.#engine.cloudSyncStatus()?.workspaceId ? null : 'Sync this workspace to run this in the cloud.';
  });
  readonly offered = computed(() => this.unavailable() === null);

  pausedInCloud(subjectId: string): boolean {
    return this.#engine.registrationOf(subjectId)?.status === 'paused';
  }

  /** Why a run asked for now cannot run in the cloud; null for work of this device. */
  runNowBlocked(subjectId: string, marked: boolean): string | null {
    const registration = this.#engine.registrationOf(subjectId);
    if (!registration && !marked) return null;
    if (!this.#user()) return SIGNED_OUT;
    if (registration) return registration.status === 'paused' ? 'Paused in the cloud.' : null;
    return this.#engine.registrationsKnown() ? NOT_APPROVED : null;
  }

  /** Why the agent's work can never run in the cloud. */
  deviceOnly(persona: Persona | null): string | null {
    return deviceOnlySentence(this.#modelRefOf(persona));
  }

  runsOn(registration: Registration | null): string | null {
    if (!registration || registration.status === 'ended') return 'Runs on this device';
    if (registration.status === 'paused') return null;
    return registration.scheduler === 'cloud' ? 'Runs in the cloud' : 'Runs on this device until the cloud takes over';
  }

  /** Why the cloud let the work rest; nothing when the person did. */
  pauseNote(registration: Registration | null, agentName: string): string | null {
    if (!registration) return null;
    const rows = this.#engine.connectors();
    const found = rows.find(({ connector }) => connector?.id === registration.pausedConnectorId);
    return pauseNote(registration, agentName, found?.connector?.name);
  }

  /** Tells once for each agent what it would lack in the cloud; false when the person would rather stay here. */
  async noticeRead(persona: Persona, modelRef: string, modelLabel?: string): Promise<boolean> {
    if (this.#settings.cloudNoticeSeen().includes(persona.id)) return true;
    await this.#engine.refreshSkills();
    const gaps = cloudGaps(persona, {
      model: { ref: modelRef, label: modelLabel || labelOfModel(modelRef, this.#engine.modelCatalog()) },
      connectors: chatConnectorRows(persona, this.#engine.connectors(), this.#engine.connectorConnections()),
      skills: this.#engine.skills(),
      providers: this.providers(),
    });
    const agrees = !gaps.length || (await this.#confirm.ask(noticeOf(persona.name, gaps)));
    if (agrees) await this.#settings.markCloudNoticeSeen(persona.id);
    return agrees;
  }

  /** One question for all of them. Answers what the cloud has taken; nothing when the person declined. */
  async approveAll(groupName: string, items: readonly CloudWorkItem[]): Promise<Registration[]> {
    if (!items.length) return [];
    const agents = new Map(items.flatMap(({ persona }) => (persona ? [[persona.id, persona]] : [])));
    for (const persona of agents.values()) {
      if (!(await this.noticeRead(persona, this.#modelRefOf(persona)))) return [];
    }
    const terms = await Promise.all(items.map(({ subject }) => this.#engine.registrationTerms(subject)));
    if (!(await this.#confirm.ask(approvalOf(groupName, items, termsLines(terms))))) return [];
    const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
    const registrations: Registration[] = [];
    for (const { subject, fireNow } of items) {
      registrations.push(await this.#changes.approveRegistration(subject, timeZone, fireNow));
    }
    return registrations;
  }

  /** Null when the person declined. */
  async approve(item: CloudWorkItem): Promise<Registration | null> {
    const approving = this.approveAll(item.name, [item]);
    const [registration = null] = await this.#while(item.subject, true, approving);
    return registration;
  }

  /** Whether the person is being asked, so that nobody asks twice. */
  offer(item: CloudWorkItem): boolean {
    const { subject, persona } = item;
    if (!this.offered() || this.deviceOnly(persona) || this.#engine.registrationOf(subject.subjectId)) return false;
    this.reportFailure(this.approve(item));
    return true;
  }

  switchFor(item: () => CloudWorkItem | null, dueHere: () => string | null) {
    const subjectId = computed(() => item()?.subject.subjectId ?? null);
    const asked = computed(() => this.#asked().get(subjectId() ?? ''));
    const registration = computed(() => {
      const id = subjectId();
      return id === null ? null : this.#engine.registrationOf(id);
    });
    const marked = computed(() => item()?.marked ?? false);
    const isUnapproved = computed(
      () => marked() && !registration() && !asked() && this.#user() !== null && this.#engine.registrationsKnown(),
    );
    return {
      registration,
      inCloud: computed(() => registration() !== null),
      on: computed(() => asked()?.on ?? marked()),
      deviceOnly: computed(() => this.deviceOnly(item()?.persona ?? null)),
      pauseNote: computed(() =>
        isUnapproved()
          ? NOT_APPROVED
          : this.pauseNote(registration(), this.#engine.agentName(item()?.persona?.id ?? '')),
      ),
      runsOn: computed(() => this.runsOn(registration())),
      nextDueAt: computed(() => nextDueAt(registration(), dueHere())),
      set: (on: boolean): void => {
        const work = item();
        if (!work) return;
        if (on) this.reportFailure(this.approve(work));
        else if (marked() || registration()) {
          this.reportFailure(this.#while(work.subject, false, this.#changes.endRegistration(work.subject)));
        }
      },
    };
  }

  #modelRefOf(persona: Persona | null): string {
    return persona?.model ?? this.#settings.defaultModel() ?? '';
  }

  /** The switch shows what was asked for until it is settled; of several wishes the last one. */
  async #while<Answer>({ subjectId }: RegistrationSubject, on: boolean, settled: Promise<Answer>): Promise<Answer> {
    const entry = { on };
    this.#asked.update((asked) => new Map(asked).set(subjectId, entry));
    try {
      return await settled;
    } finally {
      this.#asked.update((asked) => new Map([...asked].filter(([, other]) => other !== entry)));
    }
  }

  /** A failure becomes a sentence to the person. */
  reportFailure(work: Promise<unknown>): void {
    work.catch((error: unknown) =>
      this.#toast.error(isRefusal(error, 'signed_out') ? 'Sign in to change where this runs.' : errorSentence(error)),
    );
  }
}

const noticeOf = (name: string, gaps: readonly string[]) => ({
  title: `Run ${name} in the cloud?`,
  body: [`Some of what ${name} uses on this device is not available in the cloud.`, '', ...gaps].join('\n'),
  confirmLabel: 'Continue',
  cancelLabel: 'Stay on this device',
  destructive: false,
});

function approvalOf(groupName: string, items: readonly CloudWorkItem[], terms: readonly string[]) {
  const common = { confirmLabel: 'Approve', destructive: false };
  const [only, ...more] = items;
  if (!more.length) return { ...common, title: `Run ${only!.name} in the cloud?`, body: terms.join('\n') };
  const names = `${items.map(({ name }) => name).join(', ')}.`;
  return {
    ...common,
    title: `Run ${groupName}'s schedules in the cloud?`,
    body: [names, ...terms].join('\n'),
    cancelLabel: 'Keep on this device',
  };
}
