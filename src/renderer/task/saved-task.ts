import { computed, inject, Injectable, signal } from '@angular/core';
import { isUnderFolder, type Step, type Task, TEMPLATES_DIR } from '@corvelane/protocol';
import { isRecurringTask } from '@corvelane/protocol/model/work/tasks';
import { EngineService } from '../app/engine/engine-service.ts';
import { liveRead } from '../app/engine/live-read.ts';
import { CloudRunsService } from '../parts/work/cloud-runs.ts';
import type { OccurrenceCard } from '../parts/work/lanes.ts';
import { personaById } from '../ui/agents/agent-identity.ts';
import { ClockService } from '../ui/behaviour/clock.ts';
import { costOfRuns, runsOfOccurrences } from './activity.ts';
import { liveOccurrenceOf, taskLaneOf } from './task-lane.ts';

export const NEW_TASK = 'new';

/** The task of the open page as the workspace has it, whatever is typed in its form. */
@Injectable()
export class SavedTask {
  readonly #engine = inject(EngineService);
  readonly #clock = inject(ClockService);

  readonly id = signal(NEW_TASK);
  readonly read = signal<{ task: Task; subtasks: readonly Task[] } | null>(null);
  readonly isNew = computed(() => this.id() === NEW_TASK);

  readonly status = computed(() => this.#engine.tasks().find(({ id }) => id === this.id()));
  readonly task = computed((): Task | null => {
    const task = this.read()?.task;
    const status = this.status();
    if (!task || !status) return task ?? null;
    // The list may be older than the page and not know yet that the task is over.
    return task.status && !status.status ? { ...status, status: task.status, statusAt: task.statusAt } : status;
  });
  readonly isTemplate = computed(() => isUnderFolder(TEMPLATES_DIR, this.read()?.task.path ?? ''));
  readonly isRecurring = computed(() => isRecurringTask(this.task() ?? {}));

  readonly runs = liveRead(() => this.#engine.allRuns(), ['run.updated']);
  readonly #own = liveRead(async () => {
    const taskId = this.id();
    return taskId === NEW_TASK ? null : { taskId, ...(await this.#engine.taskOccurrences(taskId)) };
  }, ['occurrence.updated', 'occurrences.changed']);
  readonly occurrences = computed(() => {
    const own = this.#own();
    const all = own?.taskId === this.id() ? own.occurrences : this.#engine.occurrences();
    return all.filter(({ taskId }) => taskId === this.id());
  });
  /** The device of each occurrence that another one ran. */
  readonly elsewhere = computed(() => this.#own()?.elsewhere ?? this.#engine.occurrencesElsewhere());

  readonly live = computed(() => liveOccurrenceOf(this.id(), this.occurrences()));
  /** Only the device that runs an occurrence can stop it. */
  readonly stoppable = computed(() =>
    liveOccurrenceOf(
      this.id(),
      this.occurrences().filter(({ id }) => !this.elsewhere().has(id)),
    ),
  );
  /** What waits for the person on this device. */
  readonly turn = computed((): OccurrenceCard | null => {
    const [occurrence, task] = [this.stoppable(), this.status()];
    if (!occurrence || !task || occurrence.status === 'running') return null;
    return { occurrence, task, step: occurrence.steps.find(({ state }) => state !== 'done') };
  });
  /** Where it runs, and the way to change that. */
  readonly cloud = inject(CloudRunsService).switchFor(
    () => {
      const task = this.task();
      if (!task) return null;
      const persona = personaById(this.#engine.personas(), task.agent ?? '') ?? null;
      return { subject: { kind: 'task', subjectId: task.id }, name: task.name, persona, marked: task.cloud === true };
    },
    () => this.status()?.nextDueAt ?? null,
  );
  readonly lane = computed(() => {
    const task = this.task();
    return task && taskLaneOf(task, this.occurrences(), this.#clock.minute(), this.cloud.nextDueAt());
  });
  readonly cost = computed(() => costOfRuns(runsOfOccurrences(this.occurrences(), this.runs() ?? [])));

  /** It has nobody to run it, so the person does it and says so. */
  readonly canTickDone = computed(() => {
    const task = this.task();
    return Boolean(task && !task.agent && !task.subtasks.length) && this.lane() === 'todo';
  });

  nameOf(step: Step | undefined): string {
    if (step?.gate) return 'Final review';
    const { task, subtasks = [] } = this.read() ?? {};
    const subtaskId = step?.subtaskId;
    if (subtaskId === undefined) return task?.name ?? '';
    return subtasks.find(({ id }) => id === subtaskId)?.name ?? subtaskId;
  }
}
