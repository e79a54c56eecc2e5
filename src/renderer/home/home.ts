import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, effect, inject, signal, untracked, viewChild } from '@angular/core';
import type { AgentRun, Checkpoint } from '@corvelane/protocol';
import { AccountService } from '../app/account/account-service.ts';
import { inBackground } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { liveRead } from '../app/engine/live-read.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { SettingsService } from '../app/settings/settings-service.ts';
import { AgentPickerComponent } from '../parts/chat/composer/agent-picker.ts';
import { ComposerComponent, type ComposerSubmission } from '../parts/chat/composer/composer.ts';
import { ConnectorsButtonComponent } from '../parts/chat/composer/connectors-button.ts';
import { ModelPickerComponent } from '../parts/chat/composer/model-picker.ts';
import { UnsentSubmissions } from '../parts/chat/composer/unsent-submissions.ts';
import { TemplateCardComponent } from '../parts/templates/template-card.ts';
import { TemplatesService } from '../parts/templates/templates-service.ts';
import { InboxService } from '../parts/work/inbox-service.ts';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import { personaById } from '../ui/agents/agent-identity.ts';
import { Button } from '../ui/controls/button.ts';
import { ClockService } from '../ui/behaviour/clock.ts';
import { effectiveModel } from '../ui/format/models.ts';
import { PathLabelPipe } from '../ui/format/path-label-pipe.ts';
import { ClockLabelPipe, RelativeTimePipe } from '../ui/format/time-pipes.ts';
import { Icon } from '../ui/icons/icon.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { Panel } from '../ui/layout/panel.ts';
import { ThreadStateBadgeComponent } from '../ui/status/thread-state-badge.ts';
import { activityFeed, type FeedRow } from './activity-feed.ts';
import { greeting } from './greeting.ts';
import { today, type TodayRow } from './today.ts';

const MANY = 200;

interface Recent {
  runs: readonly AgentRun[];
  checkpoints: readonly Checkpoint[];
  threadTitles: ReadonlyMap<string, string>;
}
const NOTHING: Recent = { runs: [], checkpoints: [], threadTitles: new Map() };

/** Where a window begins: a first message to an agent, what waits, what is due today, and what happened. */
@Component({
  selector: 'cvl-home',
  imports: [
    AgentAvatarComponent,
    AgentPickerComponent,
    Button,
    ComposerComponent,
    ConnectorsButtonComponent,
    ClockLabelPipe,
    Icon,
    ModelPickerComponent,
    NgTemplateOutlet,
    PageShell,
    Panel,
    PathLabelPipe,
    RelativeTimePipe,
    TemplateCardComponent,
    ThreadStateBadgeComponent,
  ],
  template: `
    <div cvlPageShell class="cvl-home">
      <h1>{{ greeting() }}</h1>

      @if (aiIsland(); as missing) {
        <section cvlPanel class="grid gap-3" aria-labelledby="cvl-needs-ai">
          <div>
            <h2 id="cvl-needs-ai">Your agents need AI to work</h2>
            <p class="text-muted-foreground">
              @if (missing === 'signIn') {
                Sign in for the AI that comes with your account, or use your own provider key or your Claude, ChatGPT or
                SuperGrok plan.
              } @else {
                Connect your own key, your Claude, ChatGPT or SuperGrok plan, or the AI that comes with your account.
              }
            </p>
          </div>
          <div class="flex gap-2">
            @if (missing === 'signIn') {
              <button cvlButton (click)="account.signIn()">Sign in</button>
            }
            <button
              cvlButton
              [variant]="missing === 'signIn' ? 'outline' : 'default'"
              (click)="ui.openSettings('providers')"
            >
              Open Settings
            </button>
          </div>
        </section>
      }

      <section class="cvl-start" aria-label="Start a conversation">
        <cvl-composer
          keptAs="home"
          [placeholder]="'What should ' + activeAgentName() + ' work on?'"
          [disabled]="running()"
          [modelInputs]="effectiveModel()?.inputs ?? null"
          [modelLabel]="effectiveModel()?.label ?? 'This model'"
          (submitted)="start($event)"
          (agentPicked)="ui.setActiveAgent($event)"
        >
          <cvl-connectors-button />
          <cvl-model-picker
            inline
            emptyLabel="Agent default"
            [value]="modelOverride()"
            (valueChange)="pinModel($event)"
          />
          <cvl-agent-picker inline [value]="ui.activeAgentId()" (valueChange)="ui.setActiveAgent($event)" />
          <button
            cvlComposerSubmit
            cvlButton
            size="icon"
            [variant]="composer().empty() ? 'secondary' : 'default'"
            [attr.aria-label]="composer().blocked() || (running() ? 'Running' : 'Start')"
            [disabled]="running() || composer().empty() || !!composer().blocked()"
            (click)="composer().submit()"
          >
            <cvl-icon name="lucideArrowUp" size="14" />
          </button>
        </cvl-composer>
        <p class="cvl-hints">
          <span><kbd class="cvl-key">⏎</kbd>Start</span>
          <span><kbd class="cvl-key">⇧⏎</kbd>New line</span>
          <span aria-label="Reference a saved skill with /" role="img"><kbd class="cvl-key">/</kbd>Skills</span>
          <span aria-label="Mention an agent, a task or a page by typing the at sign" role="img">
            <kbd class="cvl-key"><cvl-icon name="lucideAtSign" size="12" /></kbd>Mentions
          </span>
        </p>
      </section>

      @if (inbox.count(); as count) {
        <section cvlPanel="sm" class="cvl-waiting">
          <b class="cvl-waiting-count" aria-hidden="true">{{ count }}</b>
          <div class="grow">
            <b>{{ count === 1 ? '1 thing waits for you' : count + ' things wait for you' }}</b>
            <p class="cvl-meta">Questions, approvals and decisions only you can give.</p>
          </div>
          <button cvlButton variant="outline" (click)="ui.go('inbox')">Open Inbox</button>
        </section>
      }

      <section class="cvl-lines cvl-today">
        <header>
          <h2>Today</h2>
          @if (today().length; as count) {
            <span class="cvl-meta">{{ count }} today</span>
          }
        </header>
        @for (row of today(); track row.key) {
          <button class="cvl-line-item" (click)="openToday(row)">
            <time>{{ row.at | clockLabel }}</time>
            <b>{{ row.name }}</b>
            <span class="truncate">{{ row.detail }}</span>
            @if (row.outcome; as outcome) {
              <cvl-thread-state-badge [state]="outcome" />
            }
          </button>
        } @empty {
          <p class="cvl-nothing">Nothing is scheduled for today.</p>
        }
      </section>

      @if (!engine.templateInstalls().length) {
        <ng-container [ngTemplateOutlet]="possible" />
      } @else if (waitingFirstRuns().length) {
        <ul class="flex flex-wrap gap-2">
          @for (install of waitingFirstRuns(); track install.id) {
            <li>
              <button cvlButton variant="outline" (click)="ui.goTemplate(install.id)">
                <cvl-icon name="lucideLayoutTemplate" size="14" />{{ install.name }} waits for its first run
              </button>
            </li>
          }
        </ul>
      }

      <section class="cvl-lines">
        <header><h2>Recent activity</h2></header>
        @for (row of feed(); track row.id) {
          <button class="cvl-line-item" (click)="openRow(row)">
            @switch (row.face.kind) {
              @case ('agent') {
                <cvl-agent-avatar [agent]="row.face.agent" aria-hidden="true" />
              }
              @case ('person') {
                <span class="cvl-avatar" data-kind="person" aria-hidden="true">{{ row.face.initial }}</span>
              }
              @case ('outside') {
                <span class="cvl-avatar"><cvl-icon name="lucideWrench" size="12" /></span>
              }
              @case ('cloud') {
                <span class="cvl-avatar"><cvl-icon name="lucideCloud" size="12" /></span>
              }
              @case ('template') {
                <span class="cvl-avatar"><cvl-icon name="lucideLayoutTemplate" size="12" /></span>
              }
            }
            <span class="cvl-label">
              <b>{{ row.actor }}</b> {{ row.verb }}
              @if (row.kind === 'page') {
                <i>{{ row.path | pathLabel }}</i>
              } @else {
                <i>{{ row.subject }}</i>{{ row.kind === 'run' ? row.changes : '' }}
              }
            </span>
            <time class="cvl-hint">{{ row.at | relativeTime }}</time>
          </button>
        } @empty {
          <p class="cvl-nothing" [class.invisible]="!activityRead()">
            No activity yet. Send a task to an agent, or start writing.
          </p>
        }
      </section>

      @if (engine.templateInstalls().length) {
        <ng-container [ngTemplateOutlet]="possible" />
      }
    </div>

    <ng-template #possible>
      @defer (when templates.featured().length) {
        <section>
          <header class="flex items-center">
            <h2 class="grow">What's possible</h2>
            <button class="cvl-link" (click)="ui.goTemplates()">Explore all</button>
          </header>
          <div class="cvl-template-row">
            @for (entry of templates.featured(); track entry.id) {
              <cvl-template-card [entry]="entry" />
            }
          </div>
        </section>
      }
    </ng-template>
  `,
})
export class HomeComponent {
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly inbox = inject(InboxService);
  protected readonly account = inject(AccountService);
  protected readonly templates = inject(TemplatesService);
  readonly #settings = inject(SettingsService);
  readonly #unsent = inject(UnsentSubmissions);
  readonly #now = inject(ClockService).minute;
  protected readonly composer = viewChild.required(ComposerComponent);

  /** A run that began here goes on. */
  protected readonly running = signal(false);
  protected readonly greeting = computed(() => greeting(this.#settings.name(), this.#now()));

  protected readonly aiIsland = computed(() => {
    const { providerChecked, providerConfigured } = this.#settings;
    if (!providerChecked() || providerConfigured() || !this.account.loaded()) return null;
    return this.account.user() ? 'connect' : 'signIn';
  });

  readonly #activePersona = computed(() => personaById(this.engine.personas(), this.ui.activeAgentId()));
  protected readonly activeAgentName = computed(() => this.#activePersona()?.name ?? 'your agent');
  protected readonly modelOverride = computed(() => this.engine.offeredModelRef(this.engine.chat.modelRef()));
  protected readonly effectiveModel = computed(() =>
    effectiveModel(
      this.engine.chat.modelRef(),
      this.#activePersona()?.model,
      this.#settings.defaultModel(),
      this.engine.modelCatalog(),
    ),
  );

  readonly #read = liveRead(async (): Promise<Recent> => {
    const { engine } = this;
    engine.historyVersion();
    engine.runsVersion();
    const [runs, checkpoints, threads] = await Promise.all([
      engine.allRuns(),
      engine.activity(MANY),
      engine.threadsOf(),
    ]);
    return { runs, checkpoints, threadTitles: new Map(threads.map(({ id, title }) => [id, title])) };
  });
  protected readonly activityRead = computed(() => this.#read() !== undefined);
  readonly #recent = computed(() => this.#read() ?? NOTHING);
  readonly #waitingThreads = computed(
    () =>
      new Set(
        this.inbox
          .groups()
          .flatMap(({ items }) =>
            items.flatMap((item) => (item.kind === 'question' || item.kind === 'handoff' ? item.thread.threadId : [])),
          ),
      ),
  );
  protected readonly today = computed(() =>
    today({
      routines: this.engine.routines(),
      tasks: this.engine.tasks(),
      runs: this.#recent().runs,
      waitingThreads: this.#waitingThreads(),
      registrationOf: this.engine.registrationOf,
      agentName: this.engine.agentName,
      now: this.#now(),
    }),
  );
  protected readonly feed = computed(() =>
    activityFeed({
      ...this.#recent(),
      personas: this.engine.personas(),
      waitingThreads: this.#waitingThreads(),
    }),
  );
  protected readonly waitingFirstRuns = computed(() =>
    this.engine
      .templateInstalls()
      .filter(({ firstRun }) => firstRun === 'pending')
      .map(({ id }) => ({ id, name: this.templates.entry(id)?.name ?? id })),
  );

  constructor() {
    const { engine } = this;
    effect(() => {
      const agentId = this.#settings.lastChatAgentId();
      untracked(() => this.#pickLastAgent(agentId));
    });
    effect(() => {
      if (!engine.ready()) return;
      untracked(() => {
        inBackground('Reading the routines', engine.refreshRoutines());
        inBackground('Reading the tasks', engine.refreshTasks());
      });
    });
  }

  /** A new chat begins with the agent that was talked to last. */
  #pickLastAgent(agentId: string | null): void {
    const { messages, busy } = this.engine.chat;
    if (agentId && !messages().length && !busy()) this.ui.pickAgent(agentId);
  }

  protected async start(submission: ComposerSubmission): Promise<void> {
    const { engine, ui } = this;
    const agentId = ui.activeAgentId();
    if (!agentId || this.running()) return this.composer().restore(submission, { focus: true });
    this.running.set(true);
    const { webOff, scopeFolders, connectorsOff } = engine.chat;
    const chosen = {
      modelRef: this.modelOverride(),
      webOff: webOff(),
      scopeFolders: scopeFolders(),
      connectorsOff: connectorsOff(),
    };
    engine.newChat();
    const conversation = engine.store.current();
    conversation.modelRef.set(chosen.modelRef);
    conversation.webOff.set(chosen.webOff);
    conversation.scopeFolders.set(chosen.scopeFolders);
    conversation.connectorsOff.set(chosen.connectorsOff);
    ui.openPanel('chat');
    const options = { paths: submission.pagePaths, attachments: submission.attachments.map(({ file }) => file) };
    try {
      await engine.runAgent(agentId, submission.message, options, conversation.id);
    } catch {
      // The conversation keeps the reason, and shows it.
      if (conversation.isUnsent) this.#unsent.giveBack({ conversation, submission });
    } finally {
      this.running.set(false);
    }
  }

  protected pinModel(modelRef: string): void {
    this.engine.chat.setModelRef(modelRef);
  }

  protected openToday({ kind, id }: TodayRow): void {
    void (kind === 'task' ? this.ui.openTask(id) : this.ui.openAgent(id));
  }

  protected async openRow(row: FeedRow): Promise<void> {
    if (row.kind === 'run') return this.ui.openThreadChat(row.threadId, row.agentId);
    const isOpen = await this.ui.open(row.path);
    if (isOpen && this.engine.openPath() === row.path) this.ui.openPanel('history');
  }
}
