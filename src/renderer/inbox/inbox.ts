import { Component, effect, inject, signal } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { inBackground } from '../app/engine/connection/reads.ts';
import { attempt } from '../app/errors/attempt.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { CheckpointReviewComponent } from '../parts/chat/review/checkpoint-review.ts';
import { PendingActionsPanelComponent } from '../parts/chat/cards/pending-actions.ts';
import { ProposedChanges } from '../parts/chat/review/proposed-changes.ts';
import { QuestionAnswersService } from '../parts/chat/cards/question-answers-service.ts';
import { QuestionCardComponent } from '../parts/chat/cards/question-card.ts';
import { RunRemedyComponent } from '../parts/chat/cards/run-remedy.ts';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import { personaById } from '../ui/agents/agent-identity.ts';
import { toggled } from '../ui/behaviour/toggled.ts';
import { Badge } from '../ui/status/badge.ts';
import { Button } from '../ui/controls/button.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { chatTitle } from '../ui/format/chat-title.ts';
import { RelativeTimePipe } from '../ui/format/time-pipes.ts';
import { Icon } from '../ui/icons/icon.ts';
import { IconTile } from '../ui/icons/icon-tile.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { Panel } from '../ui/layout/panel.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { CloudRunsService } from '../parts/work/cloud-runs.ts';
import type { InboxGroup, InboxItem, ItemOf } from '../parts/work/inbox-groups.ts';
import { InboxService } from '../parts/work/inbox-service.ts';
import { TaskTurnCardComponent } from '../parts/work/task-turn-card.ts';

const CHIPS: Readonly<Record<InboxItem['kind'], string>> = {
  change: 'Review',
  question: 'Question',
  handoff: 'Hand-off',
  taskTurn: 'Task',
  run: 'Run',
  paused: 'Paused',
};
const LINKS: Readonly<Record<InboxGroup['source']['kind'], string>> = {
  conversation: 'Open conversation',
  task: 'Open task',
  project: 'Open project',
  agent: '',
};

/** Everything that waits for the person, and the means to settle it. */
@Component({
  selector: 'cvl-inbox',
  imports: [
    AgentAvatarComponent,
    Badge,
    Button,
    CheckpointReviewComponent,
    EmptyState,
    Icon,
    IconTile,
    PageShell,
    Panel,
    PendingActionsPanelComponent,
    QuestionCardComponent,
    RelativeTimePipe,
    RunRemedyComponent,
    TaskTurnCardComponent,
  ],
  template: `
    <div cvlPageShell class="cvl-inbox">
      <h1 class="sr-only">Inbox</h1>
      @for (group of inbox.groups(); track group.key) {
        <section cvlPanel="flush" role="group" [attr.aria-label]="titleOf(group)">
          <header>
            @if (sourceIcon(group); as icon) {
              <span cvlIconTile><cvl-icon [name]="icon" size="20" /></span>
            } @else {
              <cvl-agent-avatar size="lg" [agent]="engine.avatarFor(sourceAgentId(group))" aria-hidden="true" />
            }
            <div class="min-w-0">
              <h2 class="truncate font-semibold">{{ titleOf(group) }}</h2>
              <p class="cvl-meta">
                @if (agentName(group); as name) {
                  {{ name }} ·
                }
                {{ group.latestAt | relativeTime }}
                @if (links[group.source.kind]; as label) {
                  <button class="cvl-link ml-2" (click)="openSource(group)">{{ label }}</button>
                }
              </p>
            </div>
            @if (showsApproveAll(group)) {
              <button
                cvlButton
                variant="outline"
                size="sm"
                [disabled]="approvingKeys().has(group.key)"
                (click)="approveAll(group)"
              >
                Approve all
              </button>
            }
            <span cvlBadge class="num">{{ group.items.length }} awaiting you</span>
          </header>
          @for (item of group.items; track item.id) {
            <article [attr.data-item]="item.id" tabindex="-1" [attr.aria-label]="chips[item.kind]">
              <span class="cvl-kind">{{ chips[item.kind] }}</span>
              @switch (item.kind) {
                @case ('question') {
                  @let id = item.question.id;
                  <cvl-question-card
                    [question]="item.question"
                    [agent]="engine.avatarFor(item.thread.agentId)"
                    [updatedAt]="item.thread.updatedAt"
                    [draft]="answers.draftFor(id)"
                    [busy]="answers.answering(id)"
                    (draftChange)="answers.setDraft(id, $event)"
                    (answer)="answers.answer(item.thread.threadId, id, $event)"
                    (approve)="answers.approve(item.thread.threadId, id, $event.allowForChat)"
                    (dismiss)="answers.dismiss(item.thread.threadId, id)"
                    (open)="openThread(item.thread)"
                  />
                }
                @case ('handoff') {
                  <cvl-pending-actions-panel
                    [threadId]="item.thread.threadId"
                    [item]="item.action"
                    (openThread)="openThread($event)"
                  />
                }
                @case ('change') {
                  <cvl-checkpoint-review
                    runLink
                    [checkpoint]="item.checkpoint"
                    (openConversation)="openThread({ threadId: $event, agentId: item.checkpoint.actor.id })"
                    (openPage)="ui.open($event)"
                  />
                }
                @case ('run') {
                  <cvl-run-remedy
                    dismissable
                    [run]="item.run"
                    [threadId]="item.thread.threadId"
                    [agentId]="item.thread.agentId"
                    (dismiss)="dismissRun(item)"
                  />
                }
                @case ('paused') {
                  <div class="cvl-decision">
                    <p>{{ pauseNote(item) }}</p>
                    <footer>
                      <button cvlButton variant="outline" (click)="approveAgain(item)">Approve again</button>
                    </footer>
                  </div>
                }
                @case ('taskTurn') {
                  <cvl-task-turn-card plain [card]="item.card" />
                }
              }
            </article>
          }
        </section>
      } @empty {
        <div cvlEmptyState class="grow">
          <cvl-icon name="lucideInbox" size="24" />
          <b class="text-ui text-foreground">You're all caught up</b>
          Reviews, questions, hand-offs, decisions and task steps from your agents land here.
        </div>
      }
    </div>
  `,
})
export class InboxComponent {
  protected readonly inbox = inject(InboxService);
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly answers = inject(QuestionAnswersService);
  readonly #proposals = inject(ProposedChanges);
  readonly #toast = inject(ToastService);
  readonly #runs = inject(CloudRunsService);

  protected readonly chips = CHIPS;
  protected readonly links = LINKS;
  protected readonly approvingKeys = signal<ReadonlySet<string>>(new Set());
  /** Conversations whose titles were asked for. */
  readonly #asked = new Set<string>();

  constructor() {
    void attempt({ told: this.#toast }, () => this.engine.loadWaiting());
    inBackground('Reading the tasks', this.engine.refreshTasks());
    inBackground('Reading the projects', this.engine.refreshProjects());
    let askedOnce = false;
    effect(() => {
      const untitled = this.inbox.untitledThreads();
      if (askedOnce && untitled.every((id) => this.#asked.has(id))) return;
      askedOnce = true;
      void this.#loadTitles(untitled);
    });
  }

  protected titleOf({ source }: InboxGroup): string {
    return source.kind === 'conversation' ? chatTitle(source.title) : source.title;
  }

  protected sourceIcon({ source }: InboxGroup): string | null {
    if (source.kind === 'project') return 'lucideTarget';
    return source.kind === 'task' ? 'lucideListTodo' : null;
  }

  protected sourceAgentId({ source }: InboxGroup): string {
    return 'agentId' in source ? source.agentId : '';
  }

  protected agentName({ source, items }: InboxGroup): string {
    if ('agentId' in source) return this.engine.agentName(source.agentId);
    const turn = source.kind === 'task' && items.find((item) => item.kind === 'taskTurn');
    return turn && turn.card.task.agent ? this.engine.agentName(turn.card.task.agent) : '';
  }

  protected openSource({ source }: InboxGroup): void {
    if (source.kind === 'conversation') this.openThread(source);
    else if (source.kind === 'task') void this.ui.openTask(source.taskId);
    else if (source.kind === 'project') void this.ui.openProject(source.projectId);
  }

  protected openThread({ threadId, agentId }: { threadId: string; agentId: string }): void {
    void this.ui.openThreadChat(threadId, agentId);
  }

  protected dismissRun({ run }: ItemOf<'run'>): void {
    void attempt({ told: this.#toast }, () => this.engine.dismissRun(run.id));
  }

  protected pauseNote({ registration, agentId }: ItemOf<'paused'>): string | null {
    return this.#runs.pauseNote(registration, agentId === null ? '' : this.engine.agentName(agentId));
  }

  protected approveAgain({ registration, name, agentId }: ItemOf<'paused'>): void {
    const { kind, subjectId } = registration;
    const persona = personaById(this.engine.personas(), agentId ?? '') ?? null;
    this.#runs.reportFailure(this.#runs.approve({ subject: { kind, subjectId }, name, persona }));
  }

  protected showsApproveAll({ source, items }: InboxGroup): boolean {
    return source.kind === 'conversation' && items.filter(({ kind }) => kind === 'change').length > 1;
  }

  protected async approveAll({ key, items }: InboxGroup): Promise<void> {
    if (this.approvingKeys().has(key)) return;
    this.approvingKeys.update((keys) => toggled(keys, key, true));
    const changes = items.flatMap((item) => (item.kind === 'change' ? [item.checkpoint] : []));
    await attempt({ told: this.#toast }, () => this.#proposals.applyAll(changes));
    this.approvingKeys.update((keys) => toggled(keys, key, false));
  }

  async #loadTitles(untitled: readonly string[]): Promise<void> {
    for (const id of untitled) this.#asked.add(id);
    const isDone = await attempt({ told: this.#toast }, () => this.inbox.loadThreadTitles());
    if (!isDone) for (const id of untitled) this.#asked.delete(id);
  }
}
