import { Component, computed, inject, input, output, signal } from '@angular/core';
import type { CreateTaskAction, DispatchedAction, PendingAction } from '@corvelane/protocol';
import { followUpTurnFailure, reportedStatusOf } from '@corvelane/protocol/model/threads/hand-off-reports';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { errorSentence } from '../../../app/failure-sentences.ts';
import { UiStateService } from '../../../app/navigation/ui-state-service.ts';
import { scheduleSentence } from '../../../app/schedules/schedule-sentence.ts';
import { AgentAvatarComponent } from '../../../ui/agents/agent-avatar.ts';
import { Badge } from '../../../ui/status/badge.ts';
import { Button } from '../../../ui/controls/button.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { ToastService } from '../../../ui/overlays/toast.ts';
import { handOffWord, sentLine } from './hand-off-word.ts';

/** Work that one agent hands to another: before the person agrees, and what becomes of it afterwards. */
@Component({
  selector: 'cvl-pending-actions-panel',
  imports: [AgentAvatarComponent, Badge, Button, Icon],
  host: { class: 'cvl-decision' },
  template: `
    @if (item(); as item) {
      <header>
        <cvl-icon name="lucideListTodo" size="14" />
        Task for
        <cvl-agent-avatar [agent]="agent()" aria-hidden="true" />
        <b class="cvl-label">{{ agent().name }}</b>
        <span cvlBadge="warning"><cvl-icon name="lucideShieldAlert" size="12" />Needs review</span>
      </header>
      <b>{{ headline() }}</b>
      <p class="whitespace-pre-wrap wrap-anywhere select-text">{{ item.action.prompt }}</p>
      @if (item.warnings.length) {
        <div class="flex flex-wrap gap-1">
          @for (warning of item.warnings; track warning.code) {
            <span class="cvl-long-badge" [cvlBadge]="warning.severity === 'hard' ? 'destructive' : 'muted'">
              {{ warning.message }}
            </span>
          }
        </div>
      }
      <footer>
        <button cvlButton [disabled]="submitting() || hasHard()" (click)="submit([item.id], [])">Send task</button>
        <button cvlButton variant="outline" [disabled]="submitting()" (click)="submit([], [item.id])">Reject</button>
        @if (blockedAgentId(); as id) {
          <button cvlButton variant="ghost" (click)="ui.openAgent(id)">Open the agent</button>
        }
      </footer>
    } @else if (entry(); as entry) {
      <b>{{ headline() }}</b>
      <div class="cvl-decision-facts">
        <span class="grow">{{ sentLine() }}</span>
        @if (entry.threadId) {
          <button cvlButton variant="ghost" size="sm" (click)="openConversation()">Open conversation</button>
        }
        @if (entry.taskPath) {
          <button cvlButton variant="ghost" size="sm" (click)="openResult(entry.taskPath)">Open task</button>
        }
        @if (runningRunId(); as runId) {
          <button cvlButton variant="ghost" size="sm" (click)="stop(runId)">Stop</button>
        }
      </div>
      @if (entry.reason) {
        <p>{{ entry.reason }}</p>
      }
      @if (writesPending()) {
        <p class="cvl-decision-alert">
          <cvl-icon name="lucideTriangleAlert" size="14" />
          <span class="grow">Changes still need your review</span>
          <button cvlButton variant="ghost" size="sm" (click)="openConversation()">Open that conversation</button>
        </p>
      }
      @if (followUpError(); as error) {
        <p class="cvl-decision-alert" data-tone="error">
          <cvl-icon name="lucideCircleAlert" size="14" />
          <span class="grow">{{ error }}</span>
          @if (!followUpBusy()) {
            <button cvlButton variant="ghost" size="sm" (click)="retryFollowUp()">Retry</button>
          }
        </p>
      }
    }
  `,
})
export class PendingActionsPanelComponent {
  /** The conversation in which the work was handed over. */
  readonly threadId = input.required<string>();
  readonly item = input<PendingAction | null>(null);
  readonly entry = input<DispatchedAction | null>(null);
  /** Conversations that have reported back to this one. */
  readonly reported = input<ReadonlySet<string>>(new Set());
  readonly openThread = output<{ threadId: string; agentId: string }>();

  readonly #engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  readonly #chat = this.#engine.chatView(() => this.#engine.store.of(this.threadId()));

  protected readonly submitting = signal(false);
  readonly #action = computed((): CreateTaskAction | undefined => (this.item() ?? this.entry())?.action);
  /** An agent is named by its id or, by other agents, by its name. */
  readonly #persona = computed(() => {
    const { agent } = this.#action() ?? {};
    return this.#engine.personas().find(({ id, name }) => id === agent || name === agent);
  });
  protected readonly agent = computed(() => this.#engine.avatarFor(this.#persona()?.id ?? this.#action()?.agent ?? ''));
  protected readonly headline = computed(() => {
    const action = this.#action();
    if (!action) return '';
    return action.schedule || action.at ? `${action.title} · ${scheduleSentence(action)}` : action.title;
  });

  protected readonly hasHard = computed(() => this.item()?.warnings.some(({ severity }) => severity === 'hard'));
  protected readonly blockedAgentId = computed(() => {
    const isBlocked = this.item()?.warnings.some(
      ({ severity, code }) => severity === 'hard' && (code === 'agent_inactive' || code === 'not_a_collaborator'),
    );
    return isBlocked ? this.#persona()?.id : undefined;
  });

  /** The conversation that took the work. */
  readonly #other = computed(() => this.entry()?.threadId ?? '');
  protected readonly runningRunId = computed(() => this.#engine.runningRunId(this.#other()));
  protected readonly writesPending = computed(
    () => this.#other() !== '' && this.#engine.writesPendingIn(this.#other()),
  );
  protected readonly sentLine = computed(() => {
    const [entry, other] = [this.entry(), this.#other()];
    if (!entry) return '';
    const word = handOffWord(entry, {
      running: this.runningRunId() !== null,
      waitsForPerson: this.writesPending() || this.#engine.waiting().some(({ threadId }) => threadId === other),
      reported: this.reported().has(other),
      reportedStatus: reportedStatusOf(this.#chat.messages(), other),
    });
    return sentLine(this.agent().name, word);
  });
  protected readonly followUpBusy = computed(() => this.#chat.runs().some(({ status }) => status === 'running'));
  protected readonly followUpError = computed(() => {
    const other = this.#other();
    if (!other) return null;
    const failure = followUpTurnFailure(this.#chat.runs(), this.#chat.messages(), other);
    return failure ?? (this.reported().has(other) ? this.#chat.sendError() : null);
  });

  protected async submit(approve: string[], reject: string[]): Promise<void> {
    if (this.submitting()) return;
    this.submitting.set(true);
    try {
      await this.#engine.resolveActions(this.threadId(), approve, reject);
    } catch (error) {
      this.#tell(error, 'Could not save that decision. Try again.');
    } finally {
      this.submitting.set(false);
    }
  }

  protected async retryFollowUp(): Promise<void> {
    try {
      await this.#engine.continueThread(this.threadId());
    } catch (error) {
      this.#tell(error, 'Could not run that turn again.');
    }
  }

  protected async stop(runId: string): Promise<void> {
    try {
      await this.#engine.cancelRun(runId);
    } catch {
      this.#toast.error('Could not stop the run.');
    }
  }

  protected openResult(path: string): void {
    const task = this.#engine.tasks().find((candidate) => candidate.path === path);
    void (task ? this.ui.openTask(task.id) : this.ui.open(path));
  }

  protected openConversation(): void {
    this.openThread.emit({ threadId: this.#other(), agentId: this.#persona()?.id ?? this.#action()?.agent ?? '' });
  }

  #tell(error: unknown, otherwise: string): void {
    this.#toast.error(error instanceof Error ? errorSentence(error) : otherwise);
  }
}
