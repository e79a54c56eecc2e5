import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  signal,
  untracked,
  type WritableSignal,
} from '@angular/core';
import { inBackground } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { attempt } from '../app/errors/attempt.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { AgentPanelComponent } from '../parts/chat/agent-panel.ts';
import { projectChanges } from '../parts/work/project-changes.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { ConfirmService } from '../ui/overlays/confirm.ts';
import { DialogService } from '../ui/overlays/dialog.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { CollapsingTabs } from '../ui/tabs/collapsing-tabs.ts';
import { TABS } from '../ui/tabs/tabs.ts';
import { changeRunner } from './changes.ts';
import { ProjectNewComponent } from './form/project-new.ts';
import { ProjectDoneTabComponent } from './parts/done-tab.ts';
import { ProjectFilesTabComponent } from './parts/files-tab.ts';
import { ProjectRoutinesTabComponent } from './parts/routines-tab.ts';
import { ProjectThreadsTabComponent } from './parts/threads-tab.ts';
import { type ProjectAct, ProjectHeaderComponent } from './project-header.ts';
import { type NewThread, ProjectStartThreadDialogComponent } from './start-thread.ts';

const PROJECT_TABS = [
  { id: 'done', label: 'Definition of done', icon: 'lucideListChecks' },
  { id: 'threads', label: 'Threads', icon: 'lucideMessageCircle' },
  { id: 'files', label: 'Files', icon: 'lucideFolder' },
  { id: 'routines', label: 'Routines', icon: 'lucideRepeat' },
] as const;

/** A project: the conversation with its coordinator, and beside it what has come of the work. */
@Component({
  selector: 'cvl-project-page',
  imports: [
    AgentPanelComponent,
    CollapsingTabs,
    EmptyState,
    Icon,
    IconButton,
    ProjectDoneTabComponent,
    ProjectFilesTabComponent,
    ProjectHeaderComponent,
    ProjectNewComponent,
    ProjectRoutinesTabComponent,
    ProjectThreadsTabComponent,
    TABS,
    Tooltip,
  ],
  template: `
    @if (isNew()) {
      <cvl-project-new class="cvl-island" />
    } @else if (detail(); as detail) {
      @if (settingsOpen()) {
        <cvl-project-new class="cvl-island" [existing]="detail" />
      }
      <!-- It only hides behind the settings: somebody may have begun a message. -->
      <div class="cvl-project" [hidden]="settingsOpen()">
        <cvl-project-header
          [detail]="detail"
          [busy]="changes.busy()"
          [paneOpen]="paneOpen()"
          (act)="act($event)"
          (togglePane)="togglePane()"
        />
        <div class="cvl-project-split" [attr.data-pane]="paneOpen() ? '' : null">
          <section class="cvl-island" aria-label="Conversation with the coordinator">
            <cvl-agent-panel embedded [threadId]="detail.project.threadId" />
          </section>
          <section
            class="cvl-island"
            aria-label="Parts of the project"
            cvlTabs
            [value]="tab()"
            (valueChange)="tab.set($event)"
          >
            <div class="cvl-panel-tabs flex items-center">
              <div
                cvlTabList
                class="min-w-0 flex-1"
                aria-label="Project sections"
                [cvlCollapsingTabs]="tabs"
                [activeTab]="tab()"
                #strip="cvlCollapsingTabs"
              >
                @for (entry of tabs; track entry.id) {
                  <button [cvlTab]="entry.id" [cvlTooltip]="strip.collapsed() ? entry.label : ''">
                    <cvl-icon [name]="entry.icon" size="14" /><span class="cvl-tab-label">{{ entry.label }}</span>
                  </button>
                }
              </div>
              <button
                cvlIconButton="lucidePlus"
                cvlTooltip="Start a thread"
                [disabled]="changes.busy() || detail.project.status === 'paused'"
                (click)="startThread()"
              ></button>
            </div>
            <div cvlTabPanel="done">
              <cvl-project-done-tab [detail]="detail" />
            </div>
            <div cvlTabPanel="threads">
              @if (shown().has('threads')) {
                <cvl-project-threads-tab [detail]="detail" />
              }
            </div>
            <div cvlTabPanel="files">
              @if (shown().has('files')) {
                <cvl-project-files-tab [detail]="detail" />
              }
            </div>
            <div cvlTabPanel="routines">
              @if (shown().has('routines')) {
                <cvl-project-routines-tab [detail]="detail" />
              }
            </div>
          </section>
        </div>
      </div>
    } @else {
      <div cvlEmptyState class="cvl-island">
        {{ failed() ? 'That project could not be read. It may have been deleted.' : 'Opening the project…' }}
      </div>
    }
  `,
})
export class ProjectPageComponent {
  /** "new", or that of a project. */
  readonly id = input.required<string>();
  readonly settingsParam = input<string | undefined>(undefined, { alias: 'settings' });

  readonly #engine = inject(EngineService);
  readonly #projects = projectChanges(this.#engine);
  readonly #ui = inject(UiStateService);
  readonly #confirm = inject(ConfirmService);
  readonly #dialogs = inject(DialogService);
  readonly #toast = inject(ToastService);
  readonly #injector = inject(Injector);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly isNew = computed(() => this.id() === 'new');
  protected readonly settingsOpen = computed(() => !this.isNew() && this.settingsParam() === '1');
  protected readonly failed = computed(() => this.#engine.projectDetailFailed(this.id()));
  /** What was read stays when it cannot be read again, unless the project is gone and nobody writes in its settings. */
  protected readonly detail = computed(() => {
    const { projectDetail, projectListFailed, projects } = this.#engine;
    const isGone = this.failed() && !projectListFailed() && !projects().some(({ id }) => id === this.id());
    return isGone && !this.settingsOpen() ? null : projectDetail(this.id());
  });
  readonly #threadId = computed(() => this.detail()?.project.threadId);

  protected readonly changes = changeRunner(this.#toast);
  protected readonly tabs = PROJECT_TABS;
  protected readonly tab = signal<string>('done');
  /** The tabs that were opened so far. */
  protected readonly shown = linkedSignal<string, ReadonlySet<string>>({
    source: this.tab,
    computation: (tab, before) => new Set([...(before?.value ?? []), tab]),
  });
  protected readonly paneOpen = signal(false);
  /** What was written for a thread that has not started. */
  readonly #newThread = linkedSignal<string, NewThread>({
    source: this.id,
    computation: () => ({ title: '', prompt: '', agent: '' }),
  });

  constructor() {
    effect(() => {
      const id = this.isNew() ? null : this.id();
      untracked(() => inBackground('Reading the project', this.#engine.openProjectDetail(id)));
    });
    effect(() => {
      const threadId = this.#threadId();
      if (!threadId || !this.#engine.connectionId()) return;
      untracked(() => inBackground('Reading the conversation', this.#engine.loadConversation(threadId)));
    });
    inject(DestroyRef).onDestroy(() => void this.#engine.openProjectDetail(null));
  }

  protected act(act: ProjectAct): void {
    const id = this.id();
    if (act === 'pause') void this.changes.run(() => this.#projects.pauseProject(id));
    else if (act === 'resume') void this.changes.run(() => this.#projects.resumeProject(id));
    else if (act === 'settings') void this.#ui.openProject(id, { settings: true });
    else if (act === 'delete') void this.#delete();
    else void this.#ui.openTasksView('projects');
  }

  /** The focus goes along to the side that shows. */
  protected togglePane(): void {
    this.paneOpen.update((open) => !open);
    const target = this.paneOpen() ? '[role=tab][aria-selected=true]' : '.cvl-pane-toggle';
    afterNextRender(() => this.#host.querySelector<HTMLElement>(target)?.focus(), { injector: this.#injector });
  }

  protected async startThread(): Promise<void> {
    const { project, summary } = this.detail()!;
    const draft = this.#newThread;
    if (!draft().agent) draft.update((written) => ({ ...written, agent: summary.coordinatorId }));
    const thread = await this.#dialogs.open<NewThread, WritableSignal<NewThread>>(ProjectStartThreadDialogComponent, {
      closeButton: false,
      context: draft,
    });
    if (!thread) return;
    await this.changes.run(async () => {
      await this.#projects.startProjectThread(project.id, thread.title, thread.prompt, thread.agent);
      draft.set({ title: '', prompt: '', agent: '' });
    });
  }

  async #delete(): Promise<void> {
    const { id, name } = this.detail()!.project;
    const isWanted = await this.#confirm.ask({
      title: `Delete ${name}?`,
      body: 'The project folder moves to the trash with everything in it. Restoring the folder brings the project back.',
      confirmLabel: 'Delete project',
    });
    if (!isWanted) return;
    await attempt({ told: this.#toast }, async () => {
      await this.#projects.deleteProject(id);
      await this.#ui.openTasksView('projects');
    });
  }
}
