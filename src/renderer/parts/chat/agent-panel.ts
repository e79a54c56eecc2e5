import {
  afterRenderEffect,
  booleanAttribute,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import type { RunsOn } from '@corvelane/protocol';
import { GATEWAY_PROVIDER_ID, parseModelRef } from '@corvelane/protocol/model/agents/models';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { ChatSessionService } from '../../app/sessions/chat-session-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { personaById } from '../../ui/agents/agent-identity.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Button } from '../../ui/controls/button.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { effectiveModel } from '../../ui/format/models.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { FocusKeeper } from '../../ui/behaviour/focus-keeper.ts';
import { StickToTail } from '../../ui/behaviour/stick-to-tail.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { AgentPickerComponent } from './composer/agent-picker.ts';
import { RunRemedyComponent } from './cards/run-remedy.ts';
import { CHAT, chatAround } from './chat-around.ts';
import { ComposerComponent, type ComposerSubmission } from './composer/composer.ts';
import { ConnectorsButtonComponent } from './composer/connectors-button.ts';
import { ContextMeter } from './composer/context-meter.ts';
import { ModelPickerComponent } from './composer/model-picker.ts';
import { UnsentSubmissions } from './composer/unsent-submissions.ts';
import { CloudRunsService } from '../work/cloud-runs.ts';
import { PastConversations, type PastScope } from './past-conversations.ts';
import { ProposedChanges } from './review/proposed-changes.ts';
import { tellTurns } from './transcript/tell-turns.ts';
import { TranscriptComponent } from './transcript/transcript.ts';

/** The chat of one conversation: the selected one, or that of a thread. */
@Component({
  selector: 'cvl-agent-panel',
  imports: [
    AgentAvatarComponent,
    AgentPickerComponent,
    Badge,
    Button,
    ComposerComponent,
    ConnectorsButtonComponent,
    ContextMeter,
    EmptyState,
    Icon,
    IconButton,
    ModelPickerComponent,
    PastConversations,
    RunRemedyComponent,
    StickToTail,
    Tooltip,
    TranscriptComponent,
  ],
  providers: [{ provide: CHAT, useFactory: () => inject(AgentPanelComponent).chat }],
  host: { class: 'cvl-agent-panel', '[attr.data-embedded]': "embedded() ? '' : null" },
  template: `
    @if (!embedded()) {
      <header class="cvl-chat-head">
        @if (persona(); as persona) {
          <cvl-agent-avatar [agent]="persona" aria-hidden="true" />
        }
        <b class="cvl-label">{{ name() }}</b>
        <cvl-context-meter />
        <button
          cvlIconButton="lucideHistory"
          cvlTooltip="Past conversations"
          [attr.aria-pressed]="showPast()"
          (click)="showPast.set(!showPast())"
        ></button>
        <button cvlIconButton="lucidePlus" cvlTooltip="New chat" (click)="newChat()"></button>
      </header>
    }
    <div
      #body
      cvlStickToTail
      [cvlStickToTailPaused]="showPast()"
      class="cvl-chat cvl-scroll"
      role="region"
      aria-label="Conversation"
      tabindex="0"
      (keydown)="answerAtOnce($event)"
    >
      @if (showPast()) {
        <cvl-past-conversations [(scope)]="pastScope" (opened)="leavePast()" />
      } @else if (chat.entries().length || view.busy()) {
        <div>
          <cvl-transcript />
          @if (view.compacting()) {
            <p class="cvl-thinking" role="status">
              <i class="cvl-spinner"></i><span class="cvl-shimmer">Summarizing the earlier messages…</span>
            </p>
          }
          @if (trouble(); as trouble) {
            <cvl-run-remedy
              [run]="trouble.run"
              [threadId]="view.threadId()"
              [agentId]="view.agentId()"
              [sendError]="trouble.sendError"
              [sendErrorCode]="trouble.sendErrorCode"
            />
          }
        </div>
      } @else {
        <div cvlEmptyState>
          <cvl-icon name="lucideFileText" size="24" />
          <p>
            {{
              onPage()
                ? "Tell me how you'd like to edit this page."
                : 'Ask ' + name() + ' anything about this workspace.'
            }}
          </p>
          @if (!engine.personas().length) {
            <p>No agents yet. Create one from the Team view.</p>
          }
        </div>
      }
    </div>
    @if (!showPast() && chat.reviewTargets().length; as count) {
      <div class="cvl-review-bar">
        <span cvlBadge="warning"><cvl-icon name="lucideShieldAlert" size="12" />{{ count }} to review</span>
        <span class="grow"></span>
        <button cvlButton variant="ghost" size="sm" (click)="jumpToNextReview()">Jump to next</button>
        @if (approvable().files.length || approvable().tasks.length) {
          <button cvlButton variant="ghost" size="sm" [disabled]="approvingAll()" (click)="approveAllReviews()">
            Approve all
          </button>
        }
      </div>
    }
    <cvl-composer
      [keptAs]="view.writtenAs()"
      [conversation]="view.threadId()"
      [placeholder]="placeholder()"
      [disabled]="view.compacting() || hasQuestions()"
      [modelInputs]="model()?.inputs ?? null"
      [modelLabel]="model()?.label ?? 'This model'"
      (submitted)="run($event)"
    >
      <cvl-connectors-button
        [view]="view"
        [runsOn]="view.runsOn()"
        [cloudOffered]="cloud.offered()"
        (runsOnChange)="switchRunsOn($event)"
      />
      @if (!embedded()) {
        <cvl-model-picker
          inline
          emptyLabel="Agent default"
          [value]="view.modelRef()"
          [inCloud]="view.runsOn() === 'cloud'"
          [disabled]="hasQuestions()"
          (valueChange)="pinModel($event)"
        />
        <cvl-agent-picker
          inline
          [value]="view.agentId()"
          [disabled]="hasQuestions()"
          (valueChange)="pickAgent($event)"
        />
      }
      @if (view.busy()) {
        <button
          cvlComposerSubmit
          cvlButton
          variant="outline"
          size="icon"
          cvlTooltip="Stop"
          (click)="engine.cancelActiveRun(view.threadId())"
        >
          <cvl-icon class="cvl-stop" name="lucideSquare" size="12" />
        </button>
      } @else {
        <button
          cvlComposerSubmit
          cvlButton
          size="icon"
          [variant]="composer().empty() ? 'secondary' : 'default'"
          [attr.aria-label]="composer().blocked() ?? 'Send'"
          [disabled]="
            composer().empty() || !view.agentId() || !!composer().blocked() || view.compacting() || hasQuestions()
          "
          (click)="composer().submit()"
        >
          <cvl-icon name="lucideArrowUp" size="14" />
        </button>
      }
    </cvl-composer>
  `,
})
export class AgentPanelComponent {
  /** Null: the conversation that the window has selected. */
  readonly threadId = input<string | null>(null);
  /** Inside another screen, which chooses the agent. */
  readonly embedded = input(false, { transform: booleanAttribute });

  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly cloud = inject(CloudRunsService);
  readonly #settings = inject(SettingsService);
  readonly #toast = inject(ToastService);
  readonly #focus = inject(FocusKeeper);
  readonly #session = inject(ChatSessionService);
  readonly #proposals = inject(ProposedChanges);
  readonly #unsent = inject(UnsentSubmissions);

  protected readonly view = this.engine.chatView(() => {
    const threadId = this.threadId();
    return threadId === null ? this.engine.store.current() : this.engine.store.of(threadId);
  });
  readonly chat = chatAround(this.view);

  /** Instead of the conversation, until another one is chosen or this one goes on. */
  protected readonly showPast = linkedSignal({ source: this.view.threadId, computation: () => false });
  protected readonly pastScope = signal<PastScope>('all');
  protected readonly approvingAll = signal(false);
  /** Which review "Jump to next" goes to next. */
  readonly #jumpCursor = linkedSignal({ source: this.view.threadId, computation: () => 0 });

  protected readonly composer = viewChild.required(ComposerComponent);
  private readonly body = viewChild.required<ElementRef<HTMLElement>>('body');
  private readonly tail = viewChild.required(StickToTail);
  private readonly transcript = viewChild(TranscriptComponent);

  protected readonly persona = computed(() => personaById(this.engine.personas(), this.view.agentId()));
  protected readonly name = computed(() => this.persona()?.name ?? 'an agent');
  protected readonly hasQuestions = computed(() => this.view.questions().length > 0);
  protected readonly onPage = computed(() => this.ui.mainView() === 'page' && this.engine.openPath() !== null);
  readonly #modelRef = computed(
    () => this.view.modelRef() || this.persona()?.model || this.#settings.defaultModel() || '',
  );
  protected readonly model = computed(() =>
    effectiveModel(this.#modelRef(), undefined, undefined, this.engine.modelCatalog()),
  );
  protected readonly placeholder = computed(() => {
    if (this.view.compacting()) return 'Summarizing the earlier messages…';
    if (this.hasQuestions()) return 'Answer the question above to carry on';
    return this.chat.entries().length ? 'Reply…' : `What should ${this.name()} do?`;
  });
  protected readonly trouble = computed(() => {
    const run = this.view.run();
    const ended = run?.status === 'running' ? null : run;
    const [sendError, sendErrorCode] = [this.view.sendError(), this.view.sendErrorCode()];
    if (!ended && sendError === null) return null;
    return { run: ended, sendError, sendErrorCode };
  });
  /** What can be approved without looking at each. */
  protected readonly approvable = computed(() => ({
    files: this.view.checkpoints().filter(({ status }) => status === 'pending'),
    tasks: this.view.actions().pending.filter(({ warnings }) => !warnings.some(({ severity }) => severity === 'hard')),
  }));

  constructor() {
    tellTurns(this.chat);
    // An empty chat opens on the agent that was talked to last.
    effect(() => {
      const agentId = this.#settings.lastChatAgentId();
      untracked(() => {
        const isEmpty = !this.view.messages().length && !this.view.busy();
        if (agentId && !this.embedded() && isEmpty) this.ui.pickAgent(agentId);
      });
    });
    afterRenderEffect((onCleanup) => onCleanup(this.#unsent.shows(this.view.writtenAs, this.composer())));
    // The button below the failure sends it as well.
    afterRenderEffect(() => {
      const { submission, conversation } = this.#unsent.latest(this.view.threadId()) ?? {};
      if (!conversation || conversation.sending() || conversation.sendError() !== null) return;
      untracked(() => {
        this.#unsent.forget(conversation.id);
        this.composer().dropSent(submission!);
      });
    });
    afterRenderEffect((onCleanup) => {
      const composer = this.composer();
      untracked(() => {
        if (!this.embedded()) onCleanup(this.#session.begin(composer));
        else if (this.#focus.isAwaited()) composer.focus();
      });
    });
    // While a question waits nothing can be written. Whoever was writing goes on there, and comes back with the answer.
    afterRenderEffect(() => {
      const [question] = this.view.questions();
      if (!question) return;
      untracked(() => {
        if (this.composer().hasFocus() || this.#focus.isFree()) this.transcript()?.focus(question.id);
      });
    });
    afterRenderEffect(() => {
      this.view.threadId();
      const isList = this.showPast();
      untracked(() => (isList ? this.body().nativeElement.scrollTo({ top: 0 }) : this.tail().toTail()));
    });
  }

  protected async run(submission: ComposerSubmission): Promise<void> {
    const { view, engine } = this;
    if (!view.agentId() || view.busy() || view.compacting()) {
      return this.composer().restore(submission, { focus: true });
    }
    const isFirst = !view.messages().length && !this.embedded();
    const options = {
      paths: submission.pagePaths,
      attachments: submission.attachments.map(({ file }) => file),
      openPath: (isFirst && engine.openPath()) || undefined,
    };
    this.showPast.set(false);
    this.tail().toTail();
    const conversation = engine.store.of(view.threadId());
    try {
      await engine.runAgent(view.agentId(), submission.message, options, conversation.id);
    } catch {
      // The conversation keeps the reason, and shows it.
      if (conversation.isUnsent) this.#unsent.giveBack({ conversation, submission });
    }
  }

  /**
   * Whoever types at a question that has just come begins an answer. Not so who was writing a message: its rest would be
   * sent as the answer.
   */
  protected answerAtOnce({ target, key, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
    const isLetter = key.length === 1 || key === 'Process' || key === 'Dead';
    if (!isLetter || ctrlKey || metaKey || altKey || !this.composer().empty()) return;
    const card = target as HTMLElement;
    if (card.matches('[data-review]')) card.querySelector('textarea')?.focus();
  }

  protected newChat(): void {
    this.engine.newChat();
    this.composer().focus();
  }

  protected leavePast(): void {
    this.showPast.set(false);
    this.composer().focus();
  }

  /** Another agent begins a new conversation, and what is written already is for that one. */
  protected pickAgent(id: string): void {
    const { view, ui } = this;
    const before = view.writtenAs();
    const written = this.composer().takeOut();
    ui.pickAgent(id);
    const now = view.writtenAs();
    if (written && now === before) this.composer().takeBack(written);
    else if (written) this.#unsent.keep(now, written);
    this.composer().focus();
  }

  protected pinModel(modelRef: string): void {
    this.view.setModelRef(modelRef);
    this.#settings.setLastChat({ modelRef });
  }

  protected async switchRunsOn(target: RunsOn): Promise<void> {
    const { view, cloud, engine } = this;
    if (!view.agentId() || target === view.runsOn()) return;
    if (target === 'cloud') {
      const persona = this.persona();
      const label = this.model()?.label ?? '';
      const goesOn = !persona || (await cloud.noticeRead(persona, this.#modelRef(), label));
      if (!goesOn || !cloud.offered()) return;
      const provider = parseModelRef(view.modelRef())?.providerId;
      if (provider && provider !== GATEWAY_PROVIDER_ID && !cloud.providers().includes(provider)) view.setModelRef('');
    }
    await engine.setThreadRunsOn(view.threadId(), view.agentId(), target);
  }

  protected async approveAllReviews(): Promise<void> {
    const { files, tasks } = this.approvable();
    if (this.approvingAll()) return;
    this.approvingAll.set(true);
    const ids = tasks.map(({ id }) => id);
    try {
      await Promise.all([
        this.#proposals.applyAll(files),
        ids.length ? this.engine.resolveActions(this.view.threadId(), ids, []) : undefined,
      ]);
    } catch (error) {
      const sentence = error instanceof Error ? errorSentence(error) : '';
      this.#toast.error(sentence || 'Could not approve everything. Try approving them one at a time.');
    } finally {
      this.approvingAll.set(false);
    }
  }

  protected jumpToNextReview(): void {
    const targets = this.chat.reviewTargets();
    const target = targets[this.#jumpCursor() % targets.length];
    if (!target) return;
    this.#jumpCursor.set((this.#jumpCursor() + 1) % targets.length);
    this.tail().release();
    this.transcript()?.show(target);
  }
}
