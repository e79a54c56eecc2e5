import { Component, computed, effect, inject } from '@angular/core';
import { AccountService } from '../app/account/account-service.ts';
import { SettingsService } from '../app/settings/settings-service.ts';
import { PlanAgentsComponent } from '../parts/programs/plan-agents.ts';
import { ProviderKeyInput } from '../parts/providers/provider-key-input.ts';
import { KEY_PROVIDERS } from '../parts/providers/provider-keys.ts';
import { Button } from '../ui/controls/button.ts';
import { Field } from '../ui/controls/field.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';
import { TABS } from '../ui/tabs/tabs.ts';
import { AccountSignInFlow } from './account-sign-in-flow.ts';
import type { ConnectChoice } from './connect-choices.ts';
import { OnboardingState } from './onboarding-state.ts';

@Component({
  selector: 'cvl-provider-step',
  imports: [Button, Field, Icon, Panel, PlanAgentsComponent, ProviderKeyInput, TABS],
  providers: [AccountSignInFlow],
  host: { class: 'cvl-ask' },
  template: `
    <h1>Which AI should your agents use?</h1>
    <p class="cvl-lead">Agents need an AI model to do their work. You can change this any time in Settings.</p>
    @if (account.user(); as user) {
      <p class="cvl-meta">Signed in as {{ user.email }}.</p>
    }

    <div cvlTabs [value]="state.connectChoice()" (valueChange)="chooseConnect($event)">
      <div cvlTabList variant="track" aria-label="Which AI your agents use">
        @for (tab of tabs(); track tab.value) {
          <button [cvlTab]="tab.value">
            {{ tab.label }}
            @if (tab.ready) {
              <span class="text-primary" role="img" aria-label="Ready"><cvl-icon name="lucideCheck" size="14" /></span>
            }
          </button>
        }
      </div>

      <section cvlPanel cvlTabPanel="corvelane" class="cvl-answer">
        <h2 class="font-semibold">Corvelane AI</h2>
        @switch (signIn.phase()) {
          @case ('idle') {
            <p>No key or subscription needed.</p>
            @if (!account.user()) {
              <button cvlButton variant="outline" class="justify-self-start" (click)="signIn.start()">Sign in</button>
            }
          }
          @case ('waiting') {
            <p>Sign in in your browser, then come back to this window.</p>
            <p class="flex items-center gap-2" role="status"><i class="cvl-spinner"></i>Waiting for your browser…</p>
            <button cvlButton variant="outline" class="justify-self-start" (click)="signIn.start()">
              Open the browser again
            </button>
          }
          @case ('failed') {
            <p>Signing in didn't finish. You can try again, or pick another way to connect.</p>
            <button cvlButton variant="outline" class="justify-self-start" (click)="signIn.start()">Try again</button>
          }
        }
      </section>

      <section cvlTabPanel="plan"><cvl-plan-agents compact /></section>

      <section cvlPanel cvlTabPanel="key" class="cvl-answer">
        <div class="cvl-picks">
          @for (provider of options; track provider.id) {
            <button type="button" [attr.aria-pressed]="provider === chosen()" (click)="choose(provider.id)">
              <b>{{ provider.label }}</b>
              <span class="cvl-meta">{{ provider.blurb }}</span>
            </button>
          }
        </div>
        @if (state.providerSource() !== 'none') {
          <p>{{ chosen().article }} key is already set up on this computer. Paste a new one to replace it.</p>
        }
        <cvl-field [label]="chosen().label + ' API key'">
          <input
            [(cvlProviderKey)]="state.apiKey"
            cvlInputSize="lg"
            data-answer
            [placeholder]="chosen().keyHint"
            [disabled]="state.busy()"
          />
        </cvl-field>
        <p class="cvl-meta">
          @if (state.providerCanPersist()) {
            Your key stays on this computer.
          } @else {
            Your key is kept until you quit Corvelane. You'll need to enter it again next time.
          }
          <br />Your provider bills you for what your agents use.
        </p>
      </section>

      <section cvlPanel cvlTabPanel="skip" class="text-muted-foreground">
        You can connect AI later in Settings. Until then your agents can't run, but you can write, bring in notes and
        install templates.
      </section>
    </div>
  `,
})
export class ProviderStepComponent {
  protected readonly state = inject(OnboardingState);
  protected readonly account = inject(AccountService);
  protected readonly signIn = inject(AccountSignInFlow);
  protected readonly options = KEY_PROVIDERS;
  readonly #settings = inject(SettingsService);
  #picked = false;

  protected readonly tabs = computed(() => {
    const { corvelaneAiConnected, planConnected, keyConnected } = this.#settings;
    return [
      { value: 'corvelane', label: 'Corvelane AI', ready: corvelaneAiConnected() },
      { value: 'plan', label: 'Claude, ChatGPT or SuperGrok plan', ready: planConnected() },
      { value: 'key', label: 'Your own key', ready: keyConnected() },
      { value: 'skip', label: 'Skip for now', ready: false },
    ] satisfies { value: ConnectChoice; label: string; ready: boolean }[];
  });
  protected readonly chosen = computed(
    () => this.options.find(({ id }) => id === this.state.providerChoice()) ?? this.options[0]!,
  );
  /** What is connected already, until the person picks something else. */
  readonly #arrivalChoice = computed(() => this.tabs().find(({ ready }) => ready)?.value ?? 'plan');

  constructor() {
    void this.state.refreshProvider();
    effect(() => {
      const choice = this.#arrivalChoice();
      if (!this.#picked) this.state.connectChoice.set(choice);
    });
  }

  protected chooseConnect(value: string): void {
    const tab = this.tabs().find((each) => each.value === value);
    if (!tab) return;
    this.#picked = true;
    this.state.connectChoice.set(tab.value);
    void this.state.refreshProvider();
  }

  protected choose(id: string): void {
    this.state.providerChoice.set(id);
    void this.state.refreshProvider();
  }
}
