import { computed, DestroyRef, effect, inject, Injectable, linkedSignal, signal, untracked } from '@angular/core';
import { Router } from '@angular/router';
import { isRefusal, type Persona } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { DeletionService } from '../../app/deletion/deletion-service.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { approvedBy, UnsavedChangesService } from '../../app/navigation/unsaved-changes-service.ts';
import { formEdits } from '../../parts/definitions/form-edits.ts';
import { CloudRunsService } from '../../parts/work/cloud-runs.ts';
import { cronProblem } from '../../parts/work/cron-problem.ts';
import { personaById } from '../../ui/agents/agent-identity.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { agentChanges } from '../agent-changes.ts';
import {
  AgentEdits,
  type AgentForm,
  agentNameProblem,
  BLANK_AGENT,
  editsOf,
  formOf,
  hasTrigger,
  nameTakenSentence,
  patchOf,
  pathFor,
  switchesRoutine,
} from './agent-form.ts';

const NEW = 'new';

/** What somebody writes on the page of an agent. */
@Injectable()
export class AgentEditing {
  readonly #engine = inject(EngineService);
  readonly #changes = agentChanges(this.#engine);
  readonly #ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  readonly #deletion = inject(DeletionService);
  readonly #unsaved = inject(UnsavedChangesService);
  readonly #cloud = inject(CloudRunsService);
  readonly #router = inject(Router);
  readonly #lifetime = inject(DestroyRef);

  /** "new", or that of an agent; empty until the screen has said which. */
  readonly id = signal('');
  readonly isNew = computed(() => this.id() === NEW);
  readonly isBuiltIn = computed(() => this.id() === ASSISTANT_ID);

  readonly #edits = formEdits<AgentForm>(
    () => `agent:${this.id()}`,
    AgentEdits,
    () => this.#saved(),
  );
  readonly form = this.#edits.form;
  /** Choosing who has a new agent is not yet writing one. */
  readonly dirty = computed(() => Object.keys(this.#edits.now()).some((field) => field !== 'scope'));

  /** One whose page another program took away or broke stays, as long as somebody writes here. */
  readonly persona = linkedSignal<{ id: string; listed: Persona | undefined; dirty: boolean }, Persona | null>({
    source: () => ({
      id: this.id(),
      listed: personaById(this.#engine.personas(), this.id()),
      dirty: this.dirty(),
    }),
    computation: ({ id, listed, dirty }, previous) =>
      listed ?? (dirty && previous?.value?.id === id ? previous.value : null),
  }).asReadonly();

  readonly #saved = computed((): AgentForm => {
    const persona = this.persona();
    return persona ? formOf(persona, this.#engine.routineOn(persona.id)) : BLANK_AGENT;
  });
  readonly nameProblem = computed(() => agentNameProblem(this.form(), this.id(), this.#engine.personas()));
  readonly scheduleProblem = computed(() => {
    const { worksAlone, schedule } = this.form();
    return worksAlone && schedule.trim() ? cronProblem(schedule) : null;
  });
  readonly saving = signal(false);
  readonly canSave = computed(() => this.dirty() && !this.saving() && !this.nameProblem() && !this.scheduleProblem());
  readonly note = linkedSignal({ source: this.id, computation: (): string | null => null });
  /** Whether its routine could start before anything was saved here, or the person was asked about the cloud since. */
  #wasArmed: boolean | undefined;

  constructor() {
    inBackground('Reading the skills', this.#engine.refreshSkills());
    inBackground('Reading the routines', this.#engine.refreshRoutines());
    inBackground('Reading the tasks', this.#engine.refreshTasks());
    this.#unsaved.register(this.dirty, this.#lifetime, { saving: this.saving, letGo: this.#edits.forget });
    // The next new agent is for everybody again, when this one was never written.
    this.#lifetime.onDestroy(() => this.dirty() || this.#edits.forget());
    effect(() => {
      const [draft, id] = [this.#ui.draft(), this.id()];
      if (draft?.kind !== 'agent' || id !== (draft.fields.existing ?? NEW) || id === ASSISTANT_ID) return;
      untracked(() => this.edit(editsOf(draft.fields)));
    });
  }

  show(id: string): void {
    if (id === this.id()) return;
    // Who goes on to another agent has agreed to let the changes go.
    this.#edits.forget();
    this.id.set(id);
    this.#wasArmed = undefined;
  }

  edit(changes: AgentEdits): void {
    this.#edits.add(changes);
    this.note.set(null);
  }

  discard(): void {
    this.#edits.clear();
    this.note.set(null);
  }

  async save(): Promise<void> {
    if (!this.canSave()) return;
    const [shown, draft] = [this.id(), this.#ui.draft()];
    this.#wasArmed ??= isArmed(this.#saved());
    this.saving.set(true);
    try {
      // A skill or a page that somebody else has only just given the agent is to stay.
      await this.#engine.refreshPersonas();
      if (this.id() !== shown) return;
      const [form, changes, began] = [this.#edits.send(), this.#edits.now(), this.#saved()];
      const { id, path } = this.isNew() ? await this.#create(form) : await this.#rename(form);
      const patch = patchOf(form, changes);
      if (Object.keys(patch).length) await this.#engine.updateAgent(id, patch, patchOf(began, changes));
      if (switchesRoutine(changes)) await this.#engine.setRoutineEnabled(id, form.worksAlone);
      if (draft?.kind === 'agent') await this.#ui.noteDraftSaved(draft, path);
      // Somebody may have gone on to another agent meanwhile.
      if (this.id() !== id) return;
      this.#edits.settle(form);
      if (!this.dirty()) this.note.set(this.isBuiltIn() ? 'Saved to this workspace.' : "Saved to the agent's page.");
      this.#offerCloud(form);
    } catch (error) {
      this.#toast.error(isRefusal(error, 'name_taken') ? nameTakenSentence(this.form().name) : errorSentence(error));
    } finally {
      this.saving.set(false);
    }
  }

  /** Asks first. */
  async remove(): Promise<void> {
    const persona = this.persona();
    if (!persona || this.isBuiltIn()) return;
    const consequences = 'Its conversations and runs stay in the history.';
    const restoring = 'A starter agent can be installed again from the library.';
    if (!(await this.#deletion.confirm({ what: persona.name, consequences, restoring }))) return;
    const isDone = await attempt({ told: this.#toast }, () => this.#changes.deleteAgent(persona.id));
    if (!isDone) return;
    this.discard();
    await this.close();
  }

  async close(): Promise<void> {
    this.#ui.teamTab.set('agents');
    await this.#ui.go('team');
  }

  /** From here on the page is that of the new agent: should the rest fail, saving again goes on with it. */
  async #create({ name, scope }: AgentForm): Promise<Pick<Persona, 'id' | 'path'>> {
    const { id, path } = await this.#changes.createAgent(name.trim(), scope);
    if (!this.isNew()) return { id, path };
    this.#edits.carry(() => this.id.set(id));
    if (!this.#unsaved.hasLeft(this.#lifetime)) {
      const state = approvedBy(this.#unsaved.approveNavigation());
      await this.#router.navigate(['/agent', id], { replaceUrl: true, state });
    }
    return { id, path };
  }

  async #rename({ name }: AgentForm): Promise<Pick<Persona, 'id' | 'path'>> {
    const persona = this.persona();
    if (!persona) throw new Error('This agent is gone.');
    const path = this.isBuiltIn() ? persona.path : pathFor(persona, name);
    if (path !== persona.path) await this.#engine.renamePage(persona.path, path);
    return { id: persona.id, path };
  }

  /** Once, when the routine can first start by itself. */
  #offerCloud(form: AgentForm): void {
    const persona = this.persona();
    if (!persona || this.isBuiltIn() || this.#wasArmed || !isArmed(form)) return;
    const { id: subjectId, name } = persona;
    this.#wasArmed = this.#cloud.offer({ subject: { kind: 'routine', subjectId }, name, persona });
  }
}

const isArmed = (form: AgentForm): boolean => form.worksAlone && hasTrigger(form);
