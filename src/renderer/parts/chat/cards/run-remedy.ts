import { booleanAttribute, Component, computed, inject, input, output, signal } from '@angular/core';
import type { AgentRun } from '@corvelane/protocol';
import { AccountService } from '../../../app/account/account-service.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { errorSentence } from '../../../app/failure-sentences.ts';
import { UiStateService } from '../../../app/navigation/ui-state-service.ts';
import { SettingsService } from '../../../app/settings/settings-service.ts';
import { Button } from '../../../ui/controls/button.ts';
import { COLLAPSIBLE } from '../../../ui/layout/collapsible.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { ToastService } from '../../../ui/overlays/toast.ts';
import { type RemedyAction, remedyActionLabel, remedyPlacement, runRemedy } from './run-remedies.ts';

/** Why a run ended badly or a message was not sent, and the step that helps. Nothing when all went well. */
@Component({
  selector: 'cvl-run-remedy',
  imports: [Button, COLLAPSIBLE, Icon],
  host: {
    class: 'cvl-decision cvl-remedy',
    '[attr.data-tone]': "run()?.status === 'stopped' ? 'plain' : 'error'",
    '[hidden]': '!remedy()',
  },
  template: `
    @if (remedy(); as remedy) {
      <p>{{ remedy.text }}</p>
      @if (runMessage(); as message) {
        @if (placement() === 'inline') {
          <p class="cvl-meta select-text">{{ message }}</p>
        } @else if (placement() === 'details') {
          <div cvlCollapsible>
            <button cvlCollapsibleTrigger class="cvl-meta">
              Details<cvl-icon name="lucideChevronRight" size="12" />
            </button>
            <p cvlCollapsibleContent class="cvl-meta mt-1 select-text">{{ message }}</p>
          </div>
        }
      }
      @if (remedy.action || dismissable()) {
        <footer>
          @if (remedy.action; as action) {
            <button cvlButton variant="outline" [disabled]="busy()" (click)="act(action)">{{ labelOf(action) }}</button>
          }
          @if (remedy.again; as again) {
            <button cvlButton variant="ghost" [disabled]="busy()" (click)="act(again)">{{ labelOf(again) }}</button>
          }
          @if (dismissable()) {
            <button cvlButton variant="ghost" (click)="dismiss.emit()">Dismiss</button>
          }
        </footer>
      }
    }
  `,
})
export class RunRemedyComponent {
  /** One that has ended. */
  readonly run = input.required<AgentRun | null>();
  readonly threadId = input.required<string | null>();
  readonly agentId = input.required<string>();
  readonly sendError = input<string | null>(null);
  readonly sendErrorCode = input<string | null>(null);
  readonly dismissable = input(false, { transform: booleanAttribute });
  readonly dismiss = output();

  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #settings = inject(SettingsService);
  readonly #account = inject(AccountService);
  readonly #toast = inject(ToastService);

  protected readonly busy = signal(false);
  protected readonly labelOf = remedyActionLabel;
  protected readonly remedy = computed(() =>
    runRemedy({
      run: this.run(),
      sendError: this.sendError(),
      sendErrorCode: this.sendErrorCode(),
      configured: this.#settings.providerConfigured(),
    }),
  );
  protected readonly runMessage = computed(() => {
    const message = this.run()?.errorMessage;
    return message === this.remedy()?.text ? undefined : message;
  });
  protected readonly placement = computed(() =>
    remedyPlacement(this.run()?.errorKind, this.#settings.providerConfigured()),
  );

  protected act(action: RemedyAction): void {
    const threadId = this.threadId();
    switch (action) {
      case 'settings':
        void this.#ui.openSettings('providers');
        break;
      case 'integrations':
        void this.#ui.openSettings('integrations');
        break;
      case 'usage':
        void this.#ui.openSettings('usage', { focus: 'plans' });
        break;
      case 'new-chat':
        this.#ui.setActiveAgent(this.agentId());
        this.#engine.newChat();
        this.#ui.openPanel('chat');
        break;
      case 'agent':
        void this.#ui.openAgent(this.agentId());
        break;
      case 'budgets':
        void this.#ui.openAgent(this.agentId(), { focus: this.remedy()?.focus ?? 'budgets' });
        break;
      case 'sign-in':
        this.#account.signIn();
        break;
      case 'follow':
        if (threadId) void this.#engine.followThread(threadId);
        break;
      case 'continue':
      case 'retry':
        if (threadId) void this.#goOn(threadId);
        break;
    }
  }

  async #goOn(threadId: string): Promise<void> {
    this.busy.set(true);
    try {
      if (this.sendError()) await this.#engine.retryLastSend(threadId);
      else await this.#engine.continueThread(threadId, this.run()?.id);
    } catch (error) {
      // A chat shows by itself what its conversation could not do.
      if (this.dismissable()) this.#toast.error(errorSentence(error));
    } finally {
      this.busy.set(false);
    }
  }
}
