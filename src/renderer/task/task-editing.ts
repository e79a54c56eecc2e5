/*
 * Holds the form of one task: the values read last as a base, and over them the user's edits, kept
 * under a name made from the task's id. show() opens a task, #load() and #follow() read it, and
 * their answers go through #take() into the base. save() sends the form and then reads the task
 * again. Reads can overlap, so #load() and #follow() both take a turn from #begin and drop an
 * answer that is no longer the newest.
 */
import { computed, DestroyRef, effect, inject, Injectable, signal, untracked } from '@angular/core';
import { Router } from '@angular/router';
import { isRefusal } from '@corvelane/protocol';
import { inBackground, turns } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { attempt } from '../app/errors/attempt.ts';
import { errorSentence } from '../app/failure-sentences.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { UnsavedChangesService } from '../app/navigation/unsaved-changes-service.ts';
import { formEdits } from '../parts/definitions/form-edits.ts';
import { CloudRunsService } from '../parts/work/cloud-runs.ts';
import { taskChanges } from '../parts/work/task-changes.ts';
import { personaById } from '../ui/agents/agent-identity.ts';
import { runStartedText } from '../ui/format/labels.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { NEW_TASK, SavedTask } from './saved-task.ts';
import {
  blankForm,
  draftOf,
  formFromTemplate,
  formOf,
  problemOf,
  TaskEdits,
  type TaskForm,
  withIdsOf,
  withKeysOf,
} from './task-form.ts';

/** What somebody writes in the form of a task. Where they changed nothing, the form follows the task. */
@Injectable()
export class TaskEditing {
  readonly #saved = inject(SavedTask);
  readonly #engine = inject(EngineService);
  readonly #changes = taskChanges(this.#engine);
  readonly #ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  readonly #router = inject(Router);
  readonly #unsaved = inject(UnsavedChangesService);
  readonly #runs = inject(CloudRunsService);
  readonly #lifetime = inject(DestroyRef);
  readonly #begin = turns();

  readonly #formName = signal('task');
  /** As the task was read last, or as a new one begins. */
  readonly #base = signal(blankForm(''));
  readonly #edits = formEdits<TaskForm>(this.#formName, TaskEdits, this.#base);
  readonly form = this.#edits.form;
  readonly saving = signal(false);
  readonly note = signal<string | null>(null);
  /** The task could not be read, or is gone. */
  readonly failed = signal(false);
  /**
   * While the task could not be read, leftover edits do not count, so they neither hold up leaving
   * nor allow saving.
   */
  readonly dirty = computed(() => !this.failed() && Object.keys(this.#edits.now()).length > 0);
  readonly applyingTemplate = signal(false);
  readonly problem = computed(() => problemOf(this.form()));
  /** Why the cloud cannot run it as it stands in the form. */
  readonly cloudBlocked = computed(() => {
    // Looks at the agent of the task and those of its steps; ids without a persona are skipped.
    // The general reason from unavailable() goes before that of a single agent.
    const { agent, rows } = this.form();
    const agents = [agent, ...rows.map((row) => row.agent)].flatMap(
      (id) => personaById(this.#engine.personas(), id) ?? [],
    );
    const deviceOnly = agents.map((persona) => this.#runs.deviceOnly(persona)).find((sentence) => sentence !== null);
    return this.#runs.unavailable() ?? deviceOnly ?? null;
  });
  readonly cloudOn = computed(() => {
    const isOn = this.#saved.cloud.on();
    // The choice in the form wins over the saved state, but turning the cloud on needs a form that
    // the cloud can run. Chosen on, saved off and blocked gives false; saved on and blocked stays
    // true unless the form says off.
    return (this.form().cloud ?? isOn) && (isOn || this.cloudBlocked() === null);
  });
  readonly canSave = computed(() => this.dirty() && !this.saving() && !this.problem());

  /** A new task that was saved goes to its own address. */
  #movingOn = false;

  constructor() {
    const isUnsaved = (): boolean => this.dirty() && !this.#movingOn;
    this.#unsaved.register(isUnsaved, this.#lifetime, { saving: this.saving, letGo: this.#edits.forget });
    effect(() => {
      // Read only to make the effect depend on them. #follow() is untracked because it reads the
      // saved task and also sets it, which would start the effect again after each read.
      this.#engine.deviceTasks();
      this.#engine.connectionId();
      untracked(() => inBackground('Reading the open task again', this.#follow()));
    });
  }

  /** Begins with a task or, for a new one, with a template if one is given. */
  async show(id: string, template = ''): Promise<void> {
    if (this.#saved.read()?.task.id === id) return;
    if (this.dirty()) this.#edits.forget();
    this.#open(id, template);
    // With nothing read, a failure in #load() marks the form as failed instead of only showing a
    // toast.
    this.#saved.read.set(null);
    this.#put(blankForm(this.#firstAgent()));
    if (id !== NEW_TASK) await this.#load();
    else {
      inBackground('Reading the task templates', this.#engine.refreshTemplates());
      // Edits that already stand in this form are kept, and the template is not laid over them.
      if (template && !this.dirty()) await this.applyTemplate(template);
    }
  }

  edit(changes: TaskEdits): void {
    this.#edits.add(changes);
    this.note.set(null);
  }

  async discard(): Promise<void> {
    this.letGo();
    if (this.#saved.isNew()) this.#put(blankForm(this.#firstAgent()));
    else await this.#load();
  }

  /** The task is gone, and what was written with it. */
  letGo(): void {
    this.#edits.clear();
  }

  /** Back to the list that it belongs to. */
  async close(): Promise<void> {
    await this.#router.navigate([this.#saved.isTemplate() ? '/task-templates' : '/tasks']);
  }

  async applyTemplate(id: string): Promise<void> {
    if (!id) return;
    // Null when there is nothing to lose, and then no undo is offered.
    const before = this.dirty() ? this.#edits.now() : null;
    await attempt({ told: this.#toast, busy: this.applyingTemplate }, async () => {
      const { task, subtasks } = await this.#engine.getTask(id);
      this.edit(formFromTemplate(task, subtasks));
      if (before) {
        const action = { label: 'Undo', run: () => this.#restore(before) };
        this.#toast.show('info', `“${task.name}” took the place of what you had written.`, action);
      }
    });
  }

  async save(): Promise<void> {
    if (!this.canSave()) return;
    const id = this.#saved.id();
    this.saving.set(true);
    try {
      if (!this.#saved.isNew()) {
        // A step or a file that somebody else has only just added is to stay.
        const latest = await this.#engine.getTask(id);
        // Another task may have been opened during the read, and this answer must not land in its
        // form.
        if (id !== this.#saved.id()) return;
        this.#take(latest);
      }
      const sent = this.#edits.send();
      const draft = draftOf(sent);
      const inCloud = this.cloudOn();
      if (this.#saved.isNew()) {
        const runsNow = sent.mode === 'now';
        // A run in the cloud is not started by createTask but goes through the approval further
        // down. With mode 'now' and the cloud on, fireNow is false here while runsNow passes true
        // to the approval.
        const fireNow = runsNow && !inCloud;
        const newId = await this.#changes.createTask({ ...draft, fireNow });
        this.#toast.success(fireNow ? runStartedText(`“${draft.name}”`) : `“${draft.name}” created.`);
        await this.#load(sent, newId);
        // From here until the finally block, remaining edits do not hold up the change of address.
        this.#movingOn = true;
        if (!this.#unsaved.hasLeft(this.#lifetime)) await this.#ui.openTask(newId);
        if (inCloud) this.#runs.reportFailure(this.#approveForCloud(newId, sent, runsNow));
      } else {
        await this.#changes.updateTask({ id, ...draft, began: draftOf(this.#base()) });
        this.#edits.forget();
        await this.#load(sent);
        // If edits remain after the save, for example from typing meanwhile, the form does not
        // call itself saved.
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
    // Id 7 without a template gives task:7, and with template 12 it gives task:7:12.
    this.#formName.set(['task', id, template].filter(Boolean).join(':'));
  }

  #put(form: TaskForm): void {
    this.#base.set(form);
    this.failed.set(false);
  }

  #restore(edits: TaskEdits): void {
    // edit() adds to what is there, so without clearing first, fields that only the template had
    // set would survive the undo.
    this.#edits.clear();
    this.edit(edits);
  }

  /** `sent` is what was just saved. A new task has its id from now on. */
  async #load(sent?: TaskForm, id = this.#saved.id()): Promise<void> {
    const isNewest = this.#begin();
    const isAnother = id !== this.#saved.id();
    try {
      const answer = await this.#engine.getTask(id);
      if (!isNewest()) return;
      if (isAnother) this.#edits.carry(() => this.#open(id));
      this.#take(answer, sent);
      if (sent) this.#edits.settle(sent);
    } catch (error) {
      if (!isNewest()) return;
      // The new task was created although reading it failed, so the form moves on to its id and
      // does not stay a new one.
      if (isAnother) {
        this.#edits.clear();
        this.#open(id);
      }
      if (this.#saved.read()) this.#toast.error(errorSentence(error));
      else this.failed.set(true);
    }
  }

  #take({ task, subtasks }: Awaited<ReturnType<EngineService['getTask']>>, sent?: TaskForm): void {
    this.#saved.read.set({ task, subtasks });
    const form = formOf(task, subtasks);
    // The subtask list tracks its rows and its open steps by key, so a row whose key changed here
    // would be built anew and shown closed. this.form() is evaluated before #put() replaces the
    // base, and so still gives the rows on screen.
    this.#put(withKeysOf(sent ? withIdsOf(form, sent) : this.form(), form));
  }

  /** The task as others change it. A read that fails changes nothing. */
  async #follow(): Promise<void> {
    if (this.#saved.isNew() || this.saving()) return;
    // Neither read nor failed means that the first #load() is still under way; taking a turn here
    // would make its answer count as outdated.
    if (!this.#saved.read() && !this.failed()) return;
    const isNewest = this.#begin();
    try {
      const answer = await this.#engine.getTask(this.#saved.id());
      // A save may have begun during the read, and it reads the task itself.
      if (isNewest() && !this.saving()) this.#take(answer);
    } catch (error) {
      if (!isRefusal(error, 'task_not_found')) throw error;
      // A task that is gone stays on screen while there are unsaved edits, so what was written is
      // not taken away.
      if (!isNewest() || this.dirty() || this.saving()) return;
      this.#saved.read.set(null);
      this.failed.set(true);
    }
  }
}
