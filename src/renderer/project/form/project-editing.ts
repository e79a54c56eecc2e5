/*
 * Holds what is typed into a project form until it is saved, for a new project as well as an
 * existing one. Edits are kept apart from their base, which is the blank form or the values of the
 * project, and the resulting form feeds the checks that decide whether saving is allowed. A save
 * sends the change, marks the work as saved, forgets the edits, opens the project and lastly
 * settles its cloud registration. The guard for unsaved changes reads the same state.
 */
import { computed, DestroyRef, inject, Injectable, signal } from '@angular/core';
import { Router } from '@angular/router';
import type { Persona, Project, ProjectDetail } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { UnsavedChangesService } from '../../app/navigation/unsaved-changes-service.ts';
import { formEdits } from '../../parts/definitions/form-edits.ts';
import { CloudRunsService } from '../../parts/work/cloud-runs.ts';
import { projectChanges } from '../../parts/work/project-changes.ts';
import { taskChanges } from '../../parts/work/task-changes.ts';
import { personaById } from '../../ui/agents/agent-identity.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BLANK_FORM, formOf, ProjectForm, projectFormProblem, settingsOf } from './project-form.ts';

/** What somebody writes in the form of a project. */
@Injectable()
export class ProjectEditing {
  readonly #engine = inject(EngineService);
  readonly #changes = projectChanges(this.#engine);
  readonly #tasks = taskChanges(this.#engine);
  readonly #ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  readonly #cloud = inject(CloudRunsService);
  readonly #unsaved = inject(UnsavedChangesService);
  readonly #lifetime = inject(DestroyRef);

  /** Null while a new one is written. */
  readonly existing = signal<ProjectDetail | null>(null);
  /**
   * The key keeps the edits of each project apart, such as `project:42` beside `project:new`. Both
   * callbacks read `existing`, so key and base follow it when it is set after construction.
   */
  readonly #edits = formEdits<ProjectForm>(
    () => `project:${this.existing()?.project.id ?? 'new'}`,
    ProjectForm.partial(),
    () => {
      const existing = this.existing();
      return existing ? formOf(existing.project) : BLANK_FORM;
    },
  );
  readonly form = this.#edits.form;
  readonly dirty = computed(() => Object.keys(this.#edits.now()).length > 0);
  readonly saving = signal(false);
  readonly problem = computed(() => projectFormProblem(this.form(), !this.existing()));
  readonly canSave = computed(() => !this.saving() && !this.problem());
  /**
   * Set once the project is stored, so that the navigation after a save does not count as leaving
   * unsaved work.
   */
  #saved = false;

  constructor() {
    const router = inject(Router);
    const isUnsaved = (): boolean => this.dirty() && !this.#saved;
    this.#unsaved.register(isUnsaved, this.#lifetime, { saving: this.saving });
    // Who goes to another address has agreed to let the changes go. The window may also lose this screen by itself.
    const address = router.url;
    // Edits stay while a save is running, because a save that fails would still need them.
    this.#lifetime.onDestroy(() => {
      if (isUnsaved() && !this.saving() && router.url !== address) this.#edits.forget();
    });
  }

  edit(changes: Partial<ProjectForm>): void {
    this.#edits.add(changes);
  }

  discard(): void {
    this.#edits.clear();
  }

  async save(): Promise<void> {
    if (!this.canSave()) return;
    // Both are read before the first await, so later changes to the signals cannot alter what this
    // save sends or registers.
    const [existing, form] = [this.existing()?.project, this.form()];
    await attempt({ told: this.#toast, busy: this.saving }, async () => {
      const id = existing ? await this.#update(existing, form) : await this.#create(form);
      // This stands after the awaited change: if that throws, the edits remain and the form still
      // counts as unsaved.
      this.#saved = true;
      this.#edits.forget();
      // Somebody who left during the save is not pulled back to the project.
      if (!this.#unsaved.hasLeft(this.#lifetime)) await this.#ui.openProject(id);
      await this.#wakeInCloud(id, form);
    });
  }

  async #update(existing: Project, form: ProjectForm): Promise<string> {
    // The settings it began with go along with the new ones. Both pass through `settingsOf`, so a
    // missing coordinator is the assistant on both sides. The name is not sent.
    await this.#changes.updateProject(existing.id, { ...settingsOf(form), began: settingsOf(formOf(existing)) });
    return existing.id;
  }

  async #create(form: ProjectForm): Promise<string> {
    const folder = form.folder.trim();
    const input = {
      ...settingsOf(form),
      name: form.name.trim(),
      ...(folder && { folder }),
      runsOn: this.#startsInCloud(form) ? ('cloud' as const) : ('device' as const),
    };
    return (await this.#changes.createProject(input, form.uploads)).id;
  }

  #coordinatorOf({ coordinator }: ProjectForm): Persona | null {
    return personaById(this.#engine.personas(), coordinator) ?? null;
  }

  #startsInCloud(form: ProjectForm): boolean {
    // Without a coordinator that can be found, `deviceOnly` is still asked, with null.
    return this.#cloud.offered() && this.#cloud.deviceOnly(this.#coordinatorOf(form)) === null;
  }

  /** The cloud hears events also while no device is on. */
  async #wakeInCloud(id: string, form: ProjectForm): Promise<void> {
    const subject = { kind: 'project', subjectId: id } as const;
    const isRegistered = this.#engine.registrationOf(id) !== null;
    // No events left means an existing registration ends. With events, only a project without a
    // registration asks for approval; one that has it is left as it is.
    if (!form.on.length) {
      if (isRegistered) await this.#tasks.endRegistration(subject);
    } else if (!isRegistered && this.#startsInCloud(form)) {
      await this.#cloud.approve({ subject, name: form.name.trim(), persona: this.#coordinatorOf(form) });
    }
  }
}
