import { Component, computed, inject } from '@angular/core';
import { BRIDGE } from '../app/bridge.ts';
import { inBackground } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { donePercent, progressLabel, spendLabel, stateLabel, stateTone } from '../parts/work/project-labels.ts';
import { Button } from '../ui/controls/button.ts';
import { RelativeTimePipe } from '../ui/format/time-pipes.ts';
import { Icon } from '../ui/icons/icon.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { Badge } from '../ui/status/badge.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { Note } from '../ui/status/note.ts';
import { Progress } from '../ui/status/progress.ts';

/** The projects of the workspace, with how far each has come. */
@Component({
  selector: 'cvl-projects-view',
  imports: [Badge, Button, EmptyState, Icon, Note, Progress, RelativeTimePipe, Tooltip],
  hostDirectives: [PageShell],
  host: { class: 'cvl-work' },
  template: `
    <div class="flex items-center gap-2">
      <p class="num" role="status"><b>{{ rows().length - doneCount() }}</b> open · <b>{{ doneCount() }}</b> done</p>
      <button cvlButton class="ms-auto" (click)="ui.openProject('new')">
        <cvl-icon name="lucidePlus" size="12" />New project
      </button>
    </div>
    @if (engine.projectListFailed()) {
      <p cvlNote>Could not refresh the project list. Check that the workspace folder is reachable.</p>
    }
    @if (rows().length || broken().length) {
      <section class="cvl-project-rows" aria-label="Projects">
        @for (row of broken(); track row.folder) {
          <button class="cvl-line-item" data-broken (click)="reveal(row.folder)">
            <cvl-icon class="text-warning" name="lucideTriangleAlert" />
            <b class="truncate">{{ row.name }}</b>
            <span cvlBadge="warning">Broken</span>
            <span class="cvl-meta truncate" [cvlTooltip]="row.error">{{ row.error }}</span>
          </button>
        }
        @for (row of rows(); track row.id) {
          <button
            class="cvl-line-item"
            [attr.data-resting]="row.state === 'done' ? '' : null"
            (click)="ui.openProject(row.id)"
          >
            <cvl-icon [class.text-primary]="row.state === 'working'" name="lucideTarget" />
            <span class="flex min-w-0 items-center gap-2">
              <b class="truncate">{{ row.name }}</b>
              @if (row.heldUp; as reason) {
                <span class="cvl-meta min-w-0 flex-1 truncate" [cvlTooltip]="reason">{{ reason }}</span>
              }
            </span>
            <span [cvlBadge]="toneOf(row.state)">{{ labelOf(row.state) }}</span>
            @let progress = progressOf(row.doneCount, row.itemCount);
            <span class="cvl-meta num flex items-center gap-2" [cvlTooltip]="progress">
              <cvl-progress
                class="w-14"
                [attr.aria-label]="progress"
                [value]="percentOf(row.doneCount, row.itemCount)"
              />
              {{ row.doneCount }}/{{ row.itemCount }}
            </span>
            <span class="cvl-meta num" cvlTooltip="Spend this month">
              {{ spendOf(row.spendUsd, row.monthlyCapUsd, row.spendStatus) }}
            </span>
            <span class="cvl-meta num text-end">{{ row.lastActivityAt | relativeTime }}</span>
          </button>
        }
      </section>
    } @else {
      <div cvlEmptyState class="h-auto grow">
        <cvl-icon name="lucideTarget" size="24" />
        <p class="max-w-120 text-pretty">
          A project is for work that takes more than one session, like editing a book or getting a product launch ready.
          Describe the result you want. An agent works through it step by step, for days if it has to, and tells you
          what is done and what is waiting for you.
        </p>
      </div>
    }
  `,
})
export class ProjectsViewComponent {
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  readonly #bridge = inject(BRIDGE);

  protected readonly rows = this.engine.projects;
  protected readonly broken = computed(() => this.engine.projectRows().filter((row) => row.kind === 'broken'));
  protected readonly doneCount = computed(() => this.rows().filter(({ state }) => state === 'done').length);

  protected readonly toneOf = stateTone;
  protected readonly labelOf = stateLabel;
  protected readonly progressOf = progressLabel;
  protected readonly percentOf = donePercent;
  protected readonly spendOf = spendLabel;

  constructor() {
    inBackground('Reading the projects', this.engine.refreshProjects());
  }

  protected reveal(folder: string): void {
    void this.#bridge.revealInFinder(folder);
  }
}
