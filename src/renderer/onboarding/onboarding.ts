import {
  afterRenderEffect,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  output,
  signal,
  untracked,
} from '@angular/core';
import { AccountService } from '../app/account/account-service.ts';
import { attempt } from '../app/errors/attempt.ts';
import { MonitoringService } from '../app/monitoring/monitoring-service.ts';
import type { Landing } from '../app/start/landing.ts';
import { Button } from '../ui/controls/button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { MENU } from '../ui/overlays/menu.ts';
import { Note } from '../ui/status/note.ts';
import { AccountStepComponent } from './account-step.ts';
import { FirstTemplate } from './first-template.ts';
import { FolderStepComponent } from './folder-step.ts';
import { ImportStepComponent } from './import-step.ts';
import { LANGUAGES } from './languages.ts';
import { OnboardingState } from './onboarding-state.ts';
import { ProblemStepComponent } from './problem-step.ts';
import { ProfileStepComponent } from './profile-step.ts';
import { ProviderStepComponent } from './provider-step.ts';
import { StartStepComponent } from './start-step.ts';
import { BUSY_LABELS, type OnboardingStep, type StartChoice, stepsOf, WITHOUT_BUTTON } from './steps.ts';
import { TemplatesStepComponent } from './templates-step.ts';
import { TourAgentsStepComponent } from './tour-agents-step.ts';
import { TourDataStepComponent } from './tour-data-step.ts';
import { TourTasksStepComponent } from './tour-tasks-step.ts';
import { WelcomeStepComponent } from './welcome-step.ts';

/** Where a step takes the keys, by preference: the field it asks with, the button that leads on, its own first one. */
const FIRST_CONTROLS = [
  'input[data-answer]:enabled',
  ':is(footer, .cvl-ask-end) [data-size=lg]:last-child:enabled',
  'main :is(button[data-size=lg], [data-start], [data-template]):enabled',
];

/** Leads a person from the first start of the application on this device into a workspace. */
@Component({
  selector: 'cvl-onboarding',
  imports: [
    AccountStepComponent,
    Button,
    FolderStepComponent,
    Icon,
    ImportStepComponent,
    MENU,
    Note,
    ProblemStepComponent,
    ProfileStepComponent,
    ProviderStepComponent,
    StartStepComponent,
    TemplatesStepComponent,
    TourAgentsStepComponent,
    TourDataStepComponent,
    TourTasksStepComponent,
    WelcomeStepComponent,
  ],
  providers: [FirstTemplate, OnboardingState],
  host: { class: 'cvl-onboarding', '[attr.data-step]': 'step()' },
  template: `
    <header>
      <button cvlButton variant="ghost" [cvlMenuTrigger]="languageMenu" cvlMenuAlign="end">
        <cvl-icon name="lucideGlobe" size="14" />{{ state.languageLabel()
        }}<cvl-icon name="lucideChevronDown" size="12" />
      </button>
      @if (step() !== 'problem') {
        <button cvlButton variant="ghost" [disabled]="state.busy()" (click)="skip()">
          Skip setup<cvl-icon name="lucideX" size="14" />
        </button>
      }
    </header>
    <ng-template #languageMenu>
      <div cvlMenu>
        <div cvlMenuGroup="Language" quiet>
          @for (language of languages; track language.code) {
            <button
              cvlMenuRadio
              [checked]="language.code === state.language()"
              [disabled]="!language.ready"
              (chosen)="state.language.set(language.code)"
            >
              {{ language.label }}
              @if (!language.ready) {
                <span class="cvl-meta">soon</span>
              }
            </button>
          }
        </div>
      </div>
    </ng-template>

    <main (keydown.enter)="answer($event)">
      @switch (step()) {
        @case ('welcome') {
          <cvl-welcome-step [busy]="state.busy()" (start)="advance()" />
        }
        @case ('folder') {
          <cvl-folder-step />
        }
        @case ('profile') {
          <cvl-profile-step />
        }
        @case ('tourData') {
          <cvl-tour-data-step />
        }
        @case ('tourAgents') {
          <cvl-tour-agents-step />
        }
        @case ('tourTasks') {
          <cvl-tour-tasks-step />
        }
        @case ('start') {
          <cvl-start-step (chosen)="chooseStart($event)" />
        }
        @case ('templates') {
          <cvl-templates-step />
        }
        @case ('import') {
          <cvl-import-step />
        }
        @case ('account') {
          <cvl-account-step (skipped)="skipAccount()" />
        }
        @case ('provider') {
          <cvl-provider-step />
        }
        @case ('problem') {
          <cvl-problem-step (openTemplate)="finished.emit(template.landing(true))" />
        }
      }
      <div class="cvl-ask-end">
        @if (state.error(); as error) {
          <p cvlNote="error">{{ error }}</p>
        }
        @if (step() === 'folder') {
          <div class="flex gap-2">
            @if (notesWait()) {
              <button cvlButton variant="ghost" size="lg" [disabled]="state.busy()" (click)="next()">Not now</button>
            }
            <button cvlButton size="lg" [disabled]="!canAdvance()" (click)="advance()">
              {{ advanceLabel() }}<cvl-icon name="lucideArrowRight" size="14" />
            </button>
          </div>
        }
      </div>
    </main>

    @if (step() !== 'welcome') {
      <footer>
        <div>
          <button cvlButton variant="ghost" edge="start" [disabled]="!canGoBack()" (click)="back()">
            <cvl-icon name="lucideArrowLeft" size="14" />Back
          </button>
        </div>
        <div class="cvl-dots" aria-hidden="true">
          @for (each of progressSteps(); track each) {
            <i [attr.data-now]="each === step() ? '' : null"></i>
          }
        </div>
        <div>
          @if (importPending()) {
            <button cvlButton variant="ghost" size="lg" [disabled]="state.busy()" (click)="next()">Skip for now</button>
          }
          @if (hasButtonBelow()) {
            <button
              cvlButton
              size="lg"
              [variant]="quietAdvance() ? 'ghost' : 'default'"
              [disabled]="!canAdvance()"
              (click)="advance()"
            >
              {{ advanceLabel() }}<cvl-icon name="lucideArrowRight" size="14" />
            </button>
          }
        </div>
      </footer>
    }
  `,
})
export class OnboardingComponent {
  readonly finished = output<Landing>();
  protected readonly state = inject(OnboardingState);
  protected readonly template = inject(FirstTemplate);
  protected readonly languages = LANGUAGES;
  readonly #account = inject(AccountService);
  readonly #monitoring = inject(MonitoringService);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  readonly #startedAt = Date.now();

  protected readonly step = signal<OnboardingStep>('welcome');
  readonly #steps = computed(() =>
    stepsOf(this.state.start(), this.#account.user() === null || this.step() === 'account'),
  );
  readonly #index = computed(() => this.#steps().indexOf(this.step()));
  protected readonly progressSteps = computed(() => this.#steps().slice(1));
  protected readonly hasButtonBelow = computed(() => this.step() !== 'folder' && !WITHOUT_BUTTON.has(this.step()));
  readonly #savingKey = signal(false);

  protected readonly importPending = computed(
    () => this.step() === 'import' && this.state.importSource() !== null && !this.state.importResult(),
  );
  protected readonly notesWait = computed(() => this.step() === 'folder' && this.state.notesBeside() > 0);
  protected readonly quietAdvance = computed(
    () => this.step() === 'import' && this.state.importSource() === null && !this.state.busy(),
  );
  protected readonly canGoBack = computed(
    () =>
      !this.state.busy() &&
      !this.state.completed() &&
      this.#index() > 0 &&
      !(this.step() === 'folder' && this.state.workspaceReady()),
  );
  protected readonly canAdvance = computed(() => {
    if (this.state.busy()) return false;
    if (this.step() === 'folder') return this.state.folder().trim() !== '';
    if (this.step() === 'templates') return this.template.entry() !== null;
    return !this.importPending() || this.state.importKind() !== null;
  });
  protected readonly advanceLabel = computed(() => {
    const step = this.step();
    if (this.state.busy()) {
      if (this.#savingKey()) return 'Saving your key…';
      return (this.notesWait() ? BUSY_LABELS.import : BUSY_LABELS[step]) ?? 'Working…';
    }
    if (this.notesWait()) return 'Bring them in';
    if (step === 'folder' && !this.state.workspaceReady()) return 'Use this folder';
    if (step === 'import' && !this.state.importResult()) return this.importPending() ? 'Import' : 'Skip for now';
    return step === 'provider' || step === 'problem' ? 'Open my workspace' : 'Next';
  });

  constructor() {
    void this.state.load();
    afterRenderEffect(() => {
      this.step();
      this.template.view();
      if (!this.state.busy()) this.#focusFirstControl();
    });
    effect(() => {
      const screen = this.step();
      untracked(() =>
        this.#monitoring.capture('onboarding_screen_viewed', {
          screen,
          position: this.#index(),
          start: this.state.start(),
        }),
      );
    });
    effect(() => {
      if (this.step() !== 'account' || !this.#account.user()) return;
      this.#monitoring.capture('onboarding_account', { result: 'signed_in' });
      untracked(() => this.#go('provider'));
    });
  }

  protected async advance(): Promise<void> {
    if (!this.canAdvance()) return;
    const step = this.step();
    if (step === 'welcome') await this.#run(() => this.state.saveConsent(), true);
    else if (this.notesWait()) await this.#run(() => this.#importNotes());
    else if (step === 'folder') await this.#run(() => this.#openFolder());
    else if (step === 'profile') await this.#run(() => this.state.saveProfile(), true);
    else if (this.importPending()) await this.#run(() => this.#importNotes());
    else if (step === 'templates') await this.#run(() => this.#goOnWithTemplate());
    else if (step === 'problem') this.finished.emit(this.template.landing());
    else if (step === 'provider') await this.#run(() => this.#complete());
    else this.next();
  }

  protected answer({ target }: Event): void {
    if ((target as Element).matches('[data-answer]')) void this.advance();
  }

  protected next(): void {
    const next = this.#steps()[this.#index() + 1];
    if (next) this.#go(next);
  }

  protected back(): void {
    if (!this.canGoBack()) return;
    this.state.error.set(null);
    if (this.step() !== 'templates' || !this.template.goBack()) this.#go(this.#steps()[this.#index() - 1]!);
  }

  protected chooseStart(start: StartChoice): void {
    this.state.start.set(start);
    if (start !== 'template') this.template.choose(null);
    this.#monitoring.capture('onboarding_start_chosen', { start });
    this.next();
  }

  protected skipAccount(): void {
    this.#monitoring.capture('onboarding_account', { result: 'declined' });
    this.next();
  }

  /** Takes what is there for an answer; a key that was typed and not stored is dropped. */
  protected async skip(): Promise<void> {
    if (this.state.busy()) return;
    this.#monitoring.capture('onboarding_skip_setup', { screen: this.step() });
    await this.#run(async () => {
      await this.state.saveConsent();
      await this.state.openWorkspace();
      this.state.connectChoice.set('skip');
      await this.state.finish();
      this.#handOver();
    });
  }

  #focusFirstControl(): void {
    const control = FIRST_CONTROLS.flatMap((selector) => [...this.#host.querySelectorAll<HTMLElement>(selector)]).find(
      (element) => element.checkVisibility(),
    );
    control?.focus();
    if (control instanceof HTMLInputElement) control.select();
  }

  #go(step: OnboardingStep): void {
    this.state.error.set(null);
    this.step.set(step);
  }

  async #run(action: () => Promise<void>, thenNext = false): Promise<void> {
    await attempt({ told: this.state.error, busy: this.state.busy }, async () => {
      await action();
      if (thenNext) this.next();
    });
  }

  /** Stays where there are notes to ask about. */
  async #openFolder(): Promise<void> {
    const wasOpen = this.state.workspaceReady();
    await this.state.openWorkspace();
    if (!wasOpen) await this.state.findNotesBeside();
    if (!this.notesWait()) this.next();
  }

  async #goOnWithTemplate(): Promise<void> {
    await this.state.openWorkspace();
    if (!(await this.template.goOn())) this.next();
  }

  async #importNotes(): Promise<void> {
    await this.state.runImport();
    const result = this.state.importResult();
    if (!result) return;
    const { pages, assets: files } = result;
    this.#monitoring.capture('onboarding_import_finished', { kind: this.state.importKind(), pages, files });
  }

  async #complete(): Promise<void> {
    await this.state.saveConsent();
    this.#savingKey.set(this.state.apiKey().trim() !== '');
    try {
      await this.state.saveApiKey();
    } finally {
      this.#savingKey.set(false);
    }
    const source = this.state.connectChoice();
    const provider = source === 'key' ? this.state.providerChoice() : null;
    this.#monitoring.capture('onboarding_ai_chosen', { source, provider });
    await this.state.finish();
    this.#handOver();
  }

  #handOver(): void {
    this.#monitoring.capture('onboarding_finished', {
      start: this.state.start(),
      ai_source: this.state.routeReady() ? this.state.connectChoice() : 'skip',
      signed_in: this.#account.user() !== null,
      template_id: this.template.entry()?.id ?? null,
      seconds: Math.round((Date.now() - this.#startedAt) / 1000),
    });
    if (this.state.hasProblem()) this.#go('problem');
    else this.finished.emit(this.template.landing());
  }
}
