import { Component, computed, inject, signal } from '@angular/core';
import type { TaskStatus } from '@corvelane/protocol';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { triggerSentence } from '../../app/schedules/event-triggers.ts';
import { whenLabel } from '../../app/schedules/when-label.ts';
import { otherDeviceLabel } from '../../app/sync/sync-status.ts';
import { CloudRunsService } from '../../parts/work/cloud-runs.ts';
import { type EndedEntry, routineRunLanes, taskLanes } from '../../parts/work/lanes.ts';
import { ranOnLabel, withRanOn } from '../../parts/work/ran-on.ts';
import { TaskActionsService } from '../../parts/work/task-actions.ts';
import { peekList } from '../../parts/work/task-lists.ts';
import { TaskTurnCardComponent } from '../../parts/work/task-turn-card.ts';
import { latestRunIdOf } from '../../parts/work/task-turns.ts';
import { ClockService } from '../../ui/behaviour/clock.ts';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Note } from '../../ui/status/note.ts';
import { BoardCard } from './board-card.ts';
import { BoardLane } from './board-lane.ts';
import { OpenRun, RunNow, StopRun } from './card-buttons.ts';
import { EndedTaskCard } from './ended-task-card.ts';
import { RoutineRunCardComponent } from './routine-run-card.ts';

/** So many cards of the archive are shown until the person wants all. */
const ARCHIVE_PEEK = 8;

/** All work in the lanes through which it passes. */
@Component({
  selector: 'cvl-tasks-board',
  imports: [
    BoardCard,
    BoardLane,
    Button,
    EndedTaskCard,
    Icon,
    Note,
    OpenRun,
    RoutineRunCardComponent,
    RunNow,
    StopRun,
    TaskTurnCardComponent,
  ],
  template: `
    @if (activityFailed()) {
      <p cvlNote="error" class="mx-4 mb-2">
        Some activity could not be loaded. The board updates itself when something changes.
      </p>
    }
    <div class="cvl-lanes" role="group" aria-label="Lanes" tabindex="0">
      @let tasks = lanes();
      @let runs = routineLanes();
      <cvl-board-lane
        #todoLane
        icon="lucideInbox"
        name="To-Do"
        empty="Nothing to do yet. Add one with New task."
        [count]="tasks.todo.length"
      >
        @for (task of todoLane.near(tasks.todo); track task.id) {
          <article cvlBoardCard [agent]="task.agent" [name]="task.name" [subject]="task.id" (open)="open(task)">
            @if (task.agent; as agent) {
              <p class="cvl-meta">{{ engine.agentName(agent) }}</p>
            }
            @if (task.missedAt; as missedAt) {
              <p class="cvl-meta">Missed {{ when(missedAt) }}</p>
            }
            <footer>
              @if (task.agent || task.subtasks.length) {
                <cvl-run-now [disabled]="isBlocked(task)" (run)="actions.runNow(task)" />
              } @else {
                <button cvlButton variant="ghost" size="sm" edge="start" (click)="actions.markDone(task)">
                  <cvl-icon name="lucideCheck" size="12" />Mark done
                </button>
              }
            </footer>
          </article>
        }
      </cvl-board-lane>

      <cvl-board-lane
        #scheduledLane
        icon="lucideCalendar"
        name="Scheduled"
        empty="Nothing scheduled yet. Create a task and set its schedule."
        [count]="tasks.scheduled.length + runs.scheduled.length"
      >
        @for (task of scheduledLane.near(tasks.scheduled); track task.id) {
          <article cvlBoardCard [agent]="task.agent" [name]="task.name" [subject]="task.id" (open)="open(task)">
            @if (scheduleLine(task); as line) {
              <p class="cvl-meta">{{ line }}</p>
            }
            @if (deviceOf(task.runsWhere); as device) {
              <p class="cvl-meta">{{ device }}</p>
            }
            @if (task.missedAt; as missedAt) {
              <p class="cvl-meta">Missed {{ when(missedAt) }}</p>
            }
            @if (!task.nextDueAt) {
              @for (trigger of task.on; track $index) {
                <p class="cvl-meta">{{ sentenceOf(trigger) }}</p>
              }
            }
            <footer>
              <cvl-run-now [disabled]="runningTasks().has(task.id) || isBlocked(task)" (run)="actions.runNow(task)" />
            </footer>
          </article>
        }
        @for (routine of scheduledLane.near(runs.scheduled, tasks.scheduled); track routine.agentId) {
          @let id = routine.agentId;
          <article cvlBoardCard [agent]="id" [name]="routine.name" [subject]="id" (open)="ui.openAgent(id)">
            <p class="cvl-meta">
              Routine · {{ cloud.pausedInCloud(id) ? 'Paused in the cloud' : 'Next: ' + when(routine.nextDueAt) }}
            </p>
            @if (routineDevice(id); as device) {
              <p class="cvl-meta">{{ device }}</p>
            }
            @if (routine.missedAt; as missedAt) {
              <p class="cvl-meta">Missed {{ when(missedAt) }}</p>
            }
            <footer>
              <cvl-run-now
                [disabled]="runningRoutines().has(id) || cloud.runNowBlocked(id, false) !== null"
                (run)="actions.runRoutineNow(id, routine.name)"
              />
            </footer>
          </article>
        }
      </cvl-board-lane>

      <cvl-board-lane
        #runningLane
        icon="lucideLoaderCircle"
        name="Running"
        empty="Tasks working right now"
        [count]="tasks.running.length + runs.running.length"
      >
        @for (card of runningLane.near(tasks.running); track card.occurrence.id) {
          @let task = card.task;
          <article
            cvlBoardCard
            busy
            [agent]="task.agent"
            [name]="task.name"
            [subject]="task.id"
            [run]="card.occurrence.id"
            (open)="open(task)"
          >
            @let run = runIdOf(card);
            @let device = ranOn(card);
            @if (run || device) {
              <footer>
                @if (run) {
                  <cvl-open-run [run]="run" />
                }
                @if (device) {
                  <span class="cvl-meta">{{ device }}</span>
                } @else if (run) {
                  <cvl-stop-run [run]="run" />
                }
              </footer>
            }
          </article>
        }
        @for (card of runningLane.near(runs.running, tasks.running); track card.run.id) {
          <cvl-routine-run-card lane="running" [run]="card.run" />
        }
      </cvl-board-lane>

      <cvl-board-lane
        #yourTurnLane
        icon="lucideCircleHelp"
        name="Your turn"
        empty="Task reviews, manual steps and failed runs land here."
        [count]="tasks.yourTurn.length + runs.yourTurn.length"
      >
        @for (card of yourTurnLane.near(yourTurn()); track card.occurrence.id) {
          <cvl-task-turn-card [card]="card" />
        }
        @for (card of yourTurnLane.near(runs.yourTurn, yourTurn()); track card.run.id) {
          <cvl-routine-run-card lane="turn" [run]="card.run" />
        }
      </cvl-board-lane>

      <cvl-board-lane
        #doneLane
        icon="lucideCheck"
        name="Done"
        empty="Work finished in the last 24 hours appears here"
        [count]="tasks.done.length + runs.done.length"
      >
        @for (entry of doneLane.near(tasks.done); track keyOf(entry)) {
          <cvl-ended-task-card [entry]="entry" />
        }
        @for (card of doneLane.near(runs.done, tasks.done); track card.run.id) {
          <cvl-routine-run-card lane="done" [run]="card.run" />
        }
      </cvl-board-lane>

      <cvl-board-lane
        data-old
        #archiveLane
        icon="lucideArchive"
        name="Archive"
        empty="Older work ends up here"
        [count]="tasks.archive.length + runs.archive.length"
      >
        @let archive = archived();
        @for (entry of archiveLane.near(archive.tasks); track keyOf(entry)) {
          <cvl-ended-task-card archived [entry]="entry" />
        }
        @for (card of archiveLane.near(runs.archive, archive.tasks); track card.run.id) {
          <cvl-routine-run-card lane="archive" [run]="card.run" />
        }
        @if (archive.hiddenCount) {
          <button cvlButton variant="ghost" size="sm" (click)="wholeArchive.set(true)">
            Show {{ archive.hiddenCount }} more
          </button>
        } @else if (wholeArchive() && tasks.archive.length > archivePeek) {
          <button cvlButton variant="ghost" size="sm" (click)="wholeArchive.set(false)">Show fewer</button>
        }
      </cvl-board-lane>
    </div>
  `,
})
export class TasksBoardComponent {
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly cloud = inject(CloudRunsService);
  protected readonly actions = inject(TaskActionsService);
  readonly #clock = inject(ClockService);

  protected readonly archivePeek = ARCHIVE_PEEK;
  protected readonly sentenceOf = triggerSentence;
  protected readonly deviceOf = otherDeviceLabel;
  protected readonly runIdOf = latestRunIdOf;

  protected readonly lanes = computed(() =>
    taskLanes(this.engine.tasks(), this.engine.occurrences(), this.#clock.minute()),
  );
  readonly #runs = liveRead(() => {
    this.engine.runsVersion();
    return this.engine.allRuns().catch(() => []);
  });
  protected readonly routineLanes = computed(() =>
    routineRunLanes(this.engine.routines(), this.#runs() ?? [], this.#clock.minute()),
  );
  protected readonly yourTurn = computed(() =>
    this.lanes().yourTurn.map((card) => withRanOn(card, this.engine.occurrencesElsewhere())),
  );
  protected readonly runningTasks = computed(() => new Set(this.lanes().running.map(({ task }) => task.id)));
  protected readonly runningRoutines = computed(
    () => new Set(this.routineLanes().running.map(({ run }) => run.agentId)),
  );
  protected readonly wholeArchive = signal(false);
  protected readonly archived = computed(() => peekList(this.lanes().archive, ARCHIVE_PEEK, this.wholeArchive()));

  protected readonly activityFailed = liveRead(() => {
    this.engine.historyVersion();
    this.engine.runsVersion();
    return this.engine.loadWaiting().then(
      () => false,
      () => true,
    );
  });

  constructor() {
    inBackground('Reading the routines', this.engine.refreshRoutines());
    inBackground('Reading the projects', this.engine.refreshProjects());
  }

  protected open({ id }: TaskStatus): void {
    void this.ui.openTask(id);
  }

  protected when(time: string): string {
    return whenLabel(time, this.#clock.minute());
  }

  protected isBlocked({ id, cloud }: TaskStatus): boolean {
    return this.cloud.runNowBlocked(id, cloud === true) !== null;
  }

  protected scheduleLine({ id, agent, nextDueAt }: TaskStatus): string {
    const next = nextDueAt && `Next: ${this.when(nextDueAt)}`;
    return [agent && this.engine.agentName(agent), this.cloud.pausedInCloud(id) ? 'Paused in the cloud' : next]
      .filter(Boolean)
      .join(' · ');
  }

  protected routineDevice(agentId: string): string | null {
    return otherDeviceLabel(this.engine.routines().find((routine) => routine.agentId === agentId)?.runsWhere);
  }

  protected ranOn({ occurrence }: Parameters<typeof latestRunIdOf>[0]): string | null {
    return ranOnLabel(occurrence, this.engine.occurrencesElsewhere());
  }

  protected keyOf(entry: EndedEntry): string {
    return entry.kind === 'occurrence' ? entry.occurrence.id : entry.task.id;
  }
}
