import { inject, Service } from '@angular/core';
import type { Task } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { runStartedText } from '../../ui/format/labels.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { taskChanges } from './task-changes.ts';
import { deleteConsequences } from './task-lists.ts';

type Deleted = Pick<Task, 'id' | 'name' | 'subtasks'>;

/** What a person does to a task without opening it, answered in the same words on every screen. */
@Service()
export class TaskActionsService {
  readonly #changes = taskChanges(inject(EngineService));
  readonly #settings = inject(SettingsService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);

  async runNow({ id, name }: Pick<Task, 'id' | 'name'>): Promise<void> {
    await attempt({ told: this.#toast }, async () => {
      const ranOn = await this.#changes.runTaskNow(id);
      if (ranOn === 'skipped') this.#toast.info(`“${name}” did not start: its last run is not over yet.`);
      else this.#toast.success(runStartedText(`“${name}”`, ranOn));
    });
  }

  async markDone({ id }: Pick<Task, 'id'>): Promise<void> {
    await attempt({ told: this.#toast }, () => this.#changes.markDone(id));
  }

  /** `name` stands in the sentence that tells of it. */
  async runRoutineNow(agentId: string, name: string): Promise<void> {
    await attempt({ told: this.#toast }, async () => {
      this.#toast.success(runStartedText(name, await this.#changes.runRoutineNow(agentId)));
    });
  }

  /** Takes a task, or the routine of an agent, from the device that runs it. */
  async runHere(kind: 'task' | 'routine', id: string): Promise<void> {
    await attempt({ told: this.#toast }, () => this.#changes.takeOver(kind, id));
  }

  async setEnabled({ id }: Pick<Task, 'id'>, enabled: boolean): Promise<void> {
    await this.#changes.setTaskEnabled(id, enabled).catch(() => this.#toast.error('Could not change that schedule.'));
  }

  /** Asks first, and answers whether the task is gone. */
  async remove({ id, name, subtasks }: Deleted, target: 'task' | 'template' = 'task'): Promise<boolean> {
    // Another window or device may have changed what deleting means.
    await this.#settings.reloadFiles();
    const deleteBehaviour = this.#settings.deleteBehaviour();
    const isWanted = await this.#confirm.ask({
      title: `Delete ${name}?`,
      body: deleteConsequences({ target, subtaskCount: subtasks.length, deleteBehaviour }),
      confirmLabel: `Delete ${target}`,
    });
    if (!isWanted) return false;
    try {
      await this.#changes.deleteTask(id);
      return true;
    } catch {
      this.#toast.error(`Could not delete that ${target}.`);
      return false;
    }
  }
}
