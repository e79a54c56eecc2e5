import { computed, DestroyRef, effect, inject, Injectable, signal, untracked } from '@angular/core';
import { Router } from '@angular/router';
import { isRefusal } from '@corvelane/protocol';
import { inBackground, turns } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import type { KeptForm } from '../app/engine/kept-forms.ts';
import { errorSentence } from '../app/failure-sentences.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { UnsavedChangesService } from '../app/navigation/unsaved-changes-service.ts';
import { CloudRunsService } from '../parts/work/cloud-runs.ts';
import { taskChanges } from '../parts/work/task-changes.ts';
import { personaById } from '../ui/agents/agent-identity.ts';
import { runStartedText } from '../ui/format/labels.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { NEW_TASK, SavedTask } from './saved-task.ts';
import { blankForm, draftOf, formFromTemplate, formOf, problemOf, rebased, TaskForm, withKeysOf } from './task-form.ts';

/** What somebody writes in the form of a task. Nothing that arrives behind it takes its place. */
@Injectable()
export class TaskEditing {
  readonly #saved = inject(SavedTask);
  readonly #engine = inject(EngineService);
  readonly #changes = taskChanges(this.#engine);
  readonly #ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  readonly #router = inject(Router);
  readonly #runs = inject(CloudRunsService);
  readonly #begin = turns();

  readonly #form = signal(blankForm(''));
  readonly form = this.#form.asReadonly();
  readonly dirty = signal(false);
  readonly saving = signal(false);
  readonly note = signal<string | null>(null);
  /** The task could not be read, or is gone. */
  readonly failed = signal(false);
  readonly applyingTemplate = signal(false);
  readonly problem = computed(() => problemOf(this.form()));
  /** Why the cloud cannot run it as it stands in the form. */
  readonly cloudBlocked = computed(() => {
    const { agent, rows } = this.form();
    const agents = [agent, ...rows.map((row) => row.agent)].flatMap(
      (id) => personaById(this.#engine.personas(), id) ?? [],
    );
    const deviceOnly = agents.map((persona) => this.#runs.deviceOnly(persona)).find((sentence) => sentence !== null);
    return this.#runs.unavailable() ?? deviceOnly ?? null;
  });
  readonly cloudOn = computed(() => {
    const isOn = this.#saved.cloud.on();
    return (this.form().cloud ?? isOn) && (isOn || this.cloudBlocked() === null);
  });
  readonly canSave = computed(() => this.dirty() && !this.saving() && !this.problem());

  #kept: KeptForm<TaskForm> | null = null;
  /** A new task that was saved goes to its own address. */
  #movingOn = false;

  constructor() {
    const isUnsaved = (): boolean => this.dirty() && !this.#movingOn;
    inject(UnsavedChangesService).register(isUnsaved, inject(DestroyRef), () => this.#kept?.drop());
    effect(() => {
      this.#engine.deviceTasks();
      this.#engine.connectionId();
      untracked(() => inBackground('Reading the open task again', this.#follow()));
    });
  }

  /** Begins with a task or, for a new one, with a template if one is given. */
  async show(id: string, template = ''): Promise<void> {
    if (this.#saved.read()?.task.id === id) return;
    if (this.dirty()) this.#kept?.drop();
    this.#open(id, template);
    this.#saved.read.set(null);
    this.#put(blankForm(this.#firstAgent()));
    const left = this.#kept?.left;
    if (id !== NEW_TASK) await this.#load();
    else {
      inBackground('Reading the task templates', this.#engine.refreshTemplates());
      if (template && !left) await this.applyTemplate(template);
    }
    if (left && this.#saved.id() === id && !this.failed()) this.edit(left);
  }

  edit(changes: Partial<TaskForm>): void {
    this.#form.update((form) => ({ ...form, ...changes }));
    this.dirty.set(true);
    this.note.set(null);
    this.#kept?.keep(this.form());
  }

  async discard(): Promise<void> {
    this.letGo();
    if (this.#saved.isNew()) this.#put(blankForm(this.#firstAgent()));
    else await this.#load();
  }

  /** The task is gone, and what was written with it. */
  letGo(): void {
    this.#kept?.drop();
    this.dirty.set(false);
  }

  /** Back to the list that it belongs to. */
  async close(): Promise<void> {
    await this.#router.navigate([this.#saved.isTemplate() ? '/task-templates' : '/tasks']);
  }

  async applyTemplate(id: string): Promise<void> {
    if (!id) return;
    const before = this.dirty() ? this.form() : null;
    this.applyingTemplate.set(true);
    try {
      const { task, subtasks } = await this.#engine.getTask(id);
      this.edit(formFromTemplate(task, subtasks));
      if (before) {
        const action = { label: 'Undo', run: () => this.edit(before) };
        this.#toast.show('info', `“${task.name}” took the place of what you had written.`, action);
      }
    } catch (error) {
      this.#toast.error(errorSentence(error));
    } finally {
      this.applyingTemplate.set(false);
    }
  }

  async save(): Promise<void> {
    if (!this.canSave()) return;
    const sent = this.form();
    const draft = draftOf(sent);
    const inCloud = this.cloudOn();
    this.saving.set(true);
    try {
      if (this.#saved.isNew()) {
        const runsNow = sent.mode === 'now';
        const fireNow = runsNow && !inCloud;
        const id = await this.#changes.createTask({ ...draft, fireNow });
        this.#toast.success(fireNow ? runStartedText(`“${draft.name}”`) : `“${draft.name}” created.`);
        await this.#load(sent, id);
        this.#movingOn = true;
        await this.#ui.openTask(id);
        if (inCloud) this.#runs.reportFailure(this.#approveForCloud(id, sent, runsNow));
      } else {
        await this.#changes.updateTask({ id: this.#saved.id(), ...draft });
        this.#kept?.drop();
        await this.#load(sent);
        if (!this.dirty()) this.note.set('Saved.');
        if (inCloud !== (this.#saved.task()?.cloud === true)) this.#saved.cloud.set(inCloud);
      }
    } catch (error) {
      this.#toast.error(errorSentence(error));
    } finally {
      this.#movingOn = false;
      this.saving.set(false);
    }
  }

  async #approveForCloud(subjectId: string, { name, agent }: TaskForm, fireNow: boolean): Promise<void> {
    const persona = personaById(this.#engine.personas(), agent) ?? null;
    const work = { subject: { kind: 'task', subjectId }, name: name.trim(), persona, fireNow } as const;
    const registration = await this.#runs.approve(work);
    if (registration && fireNow) this.#toast.success(runStartedText(`“${work.name}”`, 'cloud'));
  }

  #firstAgent(): string {
    return this.#engine.activePersonas()[0]?.id ?? '';
  }

  #open(id: string, template = ''): void {
    this.#saved.id.set(id);
    this.#kept = this.#engine.keptForm(['task', id, template].filter(Boolean).join(':'), TaskForm);
  }

  #put(form: TaskForm): void {
    this.#form.set(form);
    this.dirty.set(false);
    this.failed.set(false);
  }

  /** `sent` is what was just saved; whatever was typed since then stays. A new task has its id from now on. */
  async #load(sent?: TaskForm, id = this.#saved.id()): Promise<void> {
    const isNewest = this.#begin();
    const goOn = (): void => {
      if (id === this.#saved.id()) return;
      this.#kept?.drop();
      this.#open(id);
    };
    try {
      const answer = await this.#engine.getTask(id);
      if (!isNewest()) return;
      goOn();
      this.#take(answer, sent);
    } catch (error) {
      if (!isNewest()) return;
      goOn();
      if (this.#saved.read()) this.#toast.error(errorSentence(error));
      else this.failed.set(true);
    }
  }

  #take(answer: Awaited<ReturnType<EngineService['getTask']>>, sent?: TaskForm): void {
    const typed = this.form();
    const saved = formOf(answer.task, answer.subtasks);
    this.#saved.read.set(answer);
    this.#put(sent ? rebased(typed, sent, saved) : withKeysOf(typed, saved));
    if (sent && typed !== sent) this.edit({});
  }

  /** The task as others change it, as long as nobody writes here. A read that fails changes nothing. */
  async #follow(): Promise<void> {
    const isBusy = (): boolean => this.dirty() || this.saving();
    if (this.#saved.isNew() || isBusy()) return;
    if (!this.#saved.read() && !this.failed()) return;
    const isNewest = this.#begin();
    try {
      const answer = await this.#engine.getTask(this.#saved.id());
      if (isNewest() && !isBusy()) this.#take(answer);
    } catch (error) {
      if (!isRefusal(error, 'task_not_found')) throw error;
      if (!isNewest() || isBusy()) return;
      this.#saved.read.set(null);
      this.failed.set(true);
    }
  }
}
