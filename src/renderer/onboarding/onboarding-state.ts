import { computed, inject, Injectable, signal } from '@angular/core';
import type { ImportKind } from '@corvelane/protocol';
import { GATEWAY_PROVIDER_ID } from '@corvelane/protocol/model/agents/models';
import type { ProviderProfileState } from '@corvelane/shared/bridge/providers';
import { BRIDGE } from '../app/bridge.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { MonitoringService } from '../app/monitoring/monitoring-service.ts';
import { TelemetrySettingsService } from '../app/monitoring/telemetry-settings-service.ts';
import { SettingsService } from '../app/settings/settings-service.ts';
import type { ImportResult } from '../parts/files/import-failures.ts';
import { ProviderKeys } from '../parts/providers/provider-keys.ts';
import { providerDefaultModelRef } from '../ui/format/models.ts';
import type { ConnectChoice } from './connect-choices.ts';
import { FirstTemplate } from './first-template.ts';
import { LANGUAGES } from './languages.ts';
import type { StartChoice } from './steps.ts';

/** Outlives a reload of the window, and not the application. */
const OPENED_FOLDER = 'corvelane.onboarding.folder';

/** What the person has said on the way through the first start, and what becomes of it. */
@Injectable()
export class OnboardingState {
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #consent = inject(TelemetrySettingsService);
  readonly #monitoring = inject(MonitoringService);
  readonly #keys = inject(ProviderKeys);
  readonly #template = inject(FirstTemplate);
  #systemName = '';

  readonly busy = signal(false);
  /** What went wrong last, in one sentence. */
  readonly error = signal<string | null>(null);

  readonly folder = signal('');
  readonly workspaceReady = signal(false);
  readonly name = signal('');
  readonly language = signal('en');
  readonly languageLabel = computed(() => LANGUAGES.find(({ code }) => code === this.language())?.label ?? 'English');

  readonly #diagnostics = signal(true);
  readonly #diagnosticsTouched = signal(false);
  readonly sendDiagnostics = this.#diagnostics.asReadonly();

  readonly start = signal<StartChoice | null>(null);
  readonly importSource = signal<string | null>(null);
  readonly importKind = signal<ImportKind | null>(null);
  readonly importResult = signal<ImportResult | null>(null);
  /** How many pages stand in the chosen folder beside the workspace that was made there. */
  readonly notesBeside = signal(0);
  readonly folderHasNotes = computed(
    () => this.workspaceReady() && !this.importResult() && this.#engine.pageList().length + this.notesBeside() > 0,
  );

  readonly connectChoice = signal<ConnectChoice>('plan');
  readonly providerChoice = signal('anthropic');
  /** Typed, and kept nowhere else until the person is done. */
  readonly apiKey = signal('');
  readonly providerSource = signal<ProviderProfileState['source']>('none');
  readonly providerCanPersist = signal(true);
  /** The chosen way to a model can be used now. */
  readonly routeReady = computed(() => {
    const choice = this.connectChoice();
    if (choice === 'corvelane') return this.#settings.corvelaneAiConnected();
    if (choice === 'plan') return this.#settings.planConnected();
    return choice === 'key' && this.providerSource() !== 'none';
  });

  readonly completed = signal(false);
  /** Something of the template is not as the person would expect it. */
  readonly hasProblem = computed(() => {
    const outcome = this.#template.outcome();
    return outcome !== null && (outcome.error !== null || (!outcome.firstRun && this.#settings.providerConfigured()));
  });

  async load(): Promise<void> {
    const { workspacePath, workspacePinned, defaultWorkspacePath, userName } = await this.#bridge.appState();
    const goesOn = workspacePinned || sessionStorage.getItem(OPENED_FOLDER) === workspacePath;
    this.folder.set((goesOn && workspacePath) || defaultWorkspacePath);
    this.#systemName = userName;
    this.name.set(userName);
    const { crashReports, analytics } = await this.#consent.load();
    if (!this.#diagnosticsTouched()) this.#diagnostics.set(crashReports && analytics);
    await this.refreshProvider();
  }

  answerDiagnostics(send: boolean): void {
    this.#diagnostics.set(send);
    this.#diagnosticsTouched.set(true);
  }

  /** An answer that nobody gave is not stored. */
  async saveConsent(): Promise<void> {
    const send = this.#diagnostics();
    const isStored = this.#consent.crashReports() === send && this.#consent.analytics() === send;
    if (this.#diagnosticsTouched() && !isStored) await this.#consent.set({ crashReports: send, analytics: send });
  }

  /** Opens the folder, and again after its engine was lost. While that fails, another one can be chosen. */
  async openWorkspace(): Promise<void> {
    if (this.workspaceReady() && this.#engine.ready()) return;
    this.workspaceReady.set(false);
    const opened = await this.#bridge.openWorkspace(this.folder());
    if ('error' in opened) throw new Error(opened.error);
    this.folder.set(opened.workspacePath);
    this.#monitoring.workspaceOpened(opened.workspacePath);
    await this.#engine.connect();
    sessionStorage.setItem(OPENED_FOLDER, opened.workspacePath);
    this.workspaceReady.set(true);
    await this.#engine.patchSettings({ ui: { language: this.language() } });
    // A folder that was a workspace before knows better than the system what its person is called.
    const { profile } = await this.#engine.settings();
    if (profile.name && this.name() === this.#systemName) this.name.set(profile.name);
  }

  async saveProfile(): Promise<void> {
    await this.openWorkspace();
    await this.#engine.patchSettings({ profile: { name: this.name().trim() } });
  }

  /** A folder that somebody keeps notes in already would look empty without them. */
  async findNotesBeside(): Promise<void> {
    const folder = this.folder();
    const { kind, pages } = await this.#engine.findNotes(folder);
    this.importSource.set(pages > 0 ? folder : null);
    this.importKind.set(pages > 0 ? kind : null);
    this.notesBeside.set(pages);
  }

  async pickImport(): Promise<void> {
    const source = await this.#bridge.pickImportSource();
    if (source === null) return;
    this.importSource.set(source);
    this.importResult.set(null);
    this.importKind.set(null);
    await this.openWorkspace();
    const kind = await this.#engine.detectImport(source);
    if (this.importSource() === source) this.importKind.set(kind);
  }

  async runImport(): Promise<void> {
    const [source, kind] = [this.importSource(), this.importKind()];
    if (source === null || kind === null) return;
    await this.openWorkspace();
    this.importResult.set(await this.#engine.runImport(source, kind));
    if (source === this.folder()) this.notesBeside.set(0);
  }

  async refreshProvider(): Promise<void> {
    try {
      const { canPersist, profiles } = await this.#bridge.providerState();
      this.providerSource.set(profiles.find(({ id }) => id === this.providerChoice())?.source ?? 'none');
      this.providerCanPersist.set(canPersist);
    } catch (error) {
      console.warn('the provider state could not be read', error);
    }
    await this.#settings.refreshProviderConfigured();
  }

  async saveApiKey(): Promise<void> {
    if (!this.apiKey().trim()) return;
    await this.#keys.save(this.providerChoice(), this.apiKey());
    if (this.connectChoice() === 'key') {
      // Whoever is offline now, or has no budget left, can go on; a mistyped key would fail at the first question.
      const { isRefused, text } = await this.#keys.test(this.providerChoice());
      if (isRefused) throw new Error(`This key does not work. ${text}`);
    }
    this.apiKey.set('');
    await this.refreshProvider();
  }

  async finish(): Promise<void> {
    await this.openWorkspace();
    await this.#adoptPickedModel();
    await this.#template.install();
    await this.#engine.patchSettings({ profile: { name: this.name().trim() }, ui: { language: this.language() } });
    await this.#bridge.onboardingComplete();
    this.completed.set(true);
  }

  /** A workspace that has a default model keeps it. */
  async #adoptPickedModel(): Promise<void> {
    const provider = this.routeReady() ? await this.#pickedProvider() : undefined;
    if (provider === undefined || (await this.#engine.settings()).ai.defaultModel) return;
    const defaultModel = providerDefaultModelRef(provider, await this.#engine.refreshModelCatalogs());
    if (defaultModel) await this.#engine.patchSettings({ ai: { defaultModel } });
  }

  async #pickedProvider(): Promise<string | undefined> {
    const choice = this.connectChoice();
    if (choice === 'corvelane') return GATEWAY_PROVIDER_ID;
    if (choice === 'key') return this.providerChoice();
    return (await this.#engine.externalState()).find(({ installed, signedIn }) => installed && signedIn)?.id;
  }
}
