import { computed, DestroyRef, effect, inject, Injectable, linkedSignal, signal, untracked } from '@angular/core';
import { isPagePath, nameAt, replacesSkillPage, scopeOfPath, skillKeyFrom } from '@corvelane/protocol';
import { inBackground, turns } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { DeletionService } from '../../app/deletion/deletion-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import type { DefinitionDraft } from '../../app/navigation/definitions.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { UnsavedChangesService } from '../../app/navigation/unsaved-changes-service.ts';
import { formEdits } from '../../parts/definitions/form-edits.ts';
import { withPicked } from '../../parts/definitions/form-file-list.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { skillChanges } from '../skill-changes.ts';
import {
  BLANK_SKILL,
  changesSkill,
  fileRows,
  newKeyProblem,
  SkillEdits,
  type SkillFileRow,
  type SkillForm,
} from './skill-form.ts';

type SavedSkill = Awaited<ReturnType<ReturnType<typeof skillChanges>['readSkill']>>;

/** What somebody writes on the page of a skill, and the files that they add or take away. */
@Injectable()
export class SkillEditing {
  readonly #engine = inject(EngineService);
  readonly #changes = skillChanges(this.#engine);
  readonly #ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  readonly #deletion = inject(DeletionService);
  readonly #lifetime = inject(DestroyRef);
  readonly #begin = turns();

  readonly isNew = computed(() => this.#ui.activeSkillKey() === null);
  readonly #saved = signal<SavedSkill | null>(null);
  /** Null until it was read, and for a new one. */
  readonly saved = computed(() => (this.#saved()?.skill.key === this.#ui.activeSkillKey() ? this.#saved() : null));
  /** The id of the plugin that ships it; such a skill is only read. */
  readonly shippedBy = computed(() => this.saved()?.skill.pluginId ?? null);
  readonly folder = computed(() => this.saved()?.skill.path.replace(/\/[^/]*$/, '') ?? null);

  readonly #edits = formEdits<SkillForm>(
    () => formNameOf(this.#ui.activeSkillKey()),
    SkillEdits,
    () => formOf(this.saved()),
  );
  readonly form = computed((): SkillForm => {
    const form = this.#edits.form();
    // The key of a new skill follows its name until somebody sets it by hand.
    return this.isNew() && !('key' in this.#edits.now()) ? { ...form, key: skillKeyFrom(form.name) } : form;
  });
  readonly files = computed(() => {
    const rows = fileRows(this.folder() ?? '', this.saved()?.files ?? [], this.form());
    // Those of a plugin are not opened: they are no files of the workspace.
    return this.shippedBy() === null ? rows : rows.map((row) => ({ ...row, path: null }));
  });
  readonly dirty = computed(() => changesSkill(this.#edits.now()));
  readonly keyProblem = computed(() => (this.isNew() ? newKeyProblem(this.form().key, this.#engine.skills()) : null));
  readonly problem = computed(() => {
    const { name, key, description } = this.form();
    if (!name.trim()) return 'A skill needs a name.';
    if (!key) return this.keyProblem();
    return description.trim() ? null : 'A skill needs a description.';
  });
  readonly saving = signal(false);
  readonly canSave = computed(
    () =>
      this.dirty() &&
      !this.saving() &&
      !this.problem() &&
      !this.keyProblem() &&
      this.shippedBy() === null &&
      (this.isNew() || this.saved() !== null),
  );
  readonly note = linkedSignal({ source: this.#ui.activeSkillKey, computation: (): string | null => null });

  constructor() {
    const form = { saving: this.saving, letGo: this.#edits.forget };
    inject(UnsavedChangesService).register(this.dirty, this.#lifetime, form);
    // The next new skill is for everybody again, when this one was never written.
    this.#lifetime.onDestroy(() => this.dirty() || this.#edits.forget());
    inBackground('Reading the skills', this.#engine.refreshSkills());
    liveRead(() => this.#read(this.#ui.activeSkillKey()), ['tree.changed', 'page.changed']);
    effect(() => {
      const draft = this.#ui.draft();
      if (draft?.kind === 'skill') untracked(() => this.#begins(draft));
    });
  }

  edit(changes: SkillEdits): void {
    this.#edits.add(changes);
    this.note.set(null);
  }

  add(files: readonly File[]): void {
    const taken = files.filter(({ name }) => !replacesSkillPage(name));
    if (taken.length < files.length) {
      this.#toast.error('SKILL.md is the skill’s own page. Write it here, or give the file another name.');
    }
    if (!taken.length) return;
    this.edit({ added: withPicked(this.form().added, taken) });
  }

  /** Nothing leaves the folder before the skill is saved. */
  removeFile({ file, path }: SkillFileRow): void {
    const { added, removed } = this.form();
    this.edit(path === null ? { added: added.filter(({ name }) => name !== file) } : { removed: [...removed, path] });
  }

  discard(): void {
    this.#edits.clear();
  }

  async save(): Promise<void> {
    if (!this.canSave()) return;
    const [shown, draft] = [this.#ui.activeSkillKey(), this.#ui.draft()];
    this.#edits.send();
    const sent = this.form();
    const { key, name, description, body, scope } = sent;
    // Somebody may go on to another skill meanwhile, whose page is nobody's business here.
    const isShown = (): boolean => !this.#lifetime.destroyed && this.#ui.activeSkillKey() === shown;
    this.saving.set(true);
    try {
      const page = { key, name: name.trim(), description: description.trim(), body };
      const { path } = await this.#changes.saveSkill({
        ...page,
        ...(shown === null ? { scope } : { began: formOf(this.saved()) }),
      });
      const notAdded = await failing(sent.added, (file) => this.#changes.writeSkillFile(key, file));
      const notRemoved = await failing(sent.removed, (path) => this.#trash(path));
      await this.#engine.refreshSkills();
      if (shown === null && draft?.kind === 'skill') await this.#ui.noteDraftSaved(draft, path);
      const unsaved = [...notAdded.map((file) => file.name), ...notRemoved.map(nameAt)];
      const problem = unsaved.length ? `These files could not be saved: ${unsaved.join(', ')}.` : null;
      if (isShown()) await this.#read(key);
      if (!isShown()) {
        this.#engine.keptForm(formNameOf(shown), SkillEdits).drop();
        if (problem) this.#toast.error(problem);
        return;
      }
      this.#edits.carry(() => this.#ui.activeSkillKey.set(key));
      this.#edits.settle({
        ...sent,
        added: sent.added.filter((file) => !notAdded.includes(file)),
        removed: sent.removed.filter((path) => !notRemoved.includes(path)),
      });
      if (problem) this.#toast.error(`${problem} They are still listed here, so you can try Save again.`);
      else if (!this.dirty()) this.note.set('Saved to the skill folder.');
    } catch (error) {
      this.#toast.error(errorSentence(error));
    } finally {
      this.saving.set(false);
    }
  }

  /** Asks first. */
  async remove(): Promise<void> {
    const [skill, folder] = [this.saved()?.skill, this.folder()];
    if (!skill || !folder) return;
    const restoring = 'The skill and its files move to the trash. Agents can’t use it until it is restored.';
    if (!(await this.#deletion.confirm({ what: `/${skill.key}`, restoring }))) return;
    const isDone = await attempt({ told: this.#toast }, async () => {
      await this.#engine.deleteFolder(folder);
      await this.#engine.refreshSkills();
    });
    if (!isDone) return;
    this.discard();
    await this.close();
  }

  /** After its folder has moved. */
  reload(): Promise<void> {
    return this.#read(this.#ui.activeSkillKey());
  }

  async close(): Promise<void> {
    this.#ui.teamTab.set('skills');
    await this.#ui.go('team');
  }

  #trash(path: string): Promise<unknown> {
    return isPagePath(path) ? this.#engine.deletePage(path) : this.#engine.trashFile(path);
  }

  /** An agent's offer is shown as changes that are not saved yet. */
  #begins({ fields: { instructions, files = [], ...fields } }: DefinitionDraft & { kind: 'skill' }): void {
    this.edit({ ...fields, body: instructions, added: [] });
    this.add(files.map(({ path, content }) => new File([content], path)));
  }

  /** A skill that was shown stays when it cannot be read again. */
  async #read(key: string | null): Promise<void> {
    const isNewest = this.#begin();
    if (key === null) return;
    try {
      const read = await this.#changes.readSkill(key);
      if (isNewest()) this.#saved.set(read);
    } catch (error) {
      if (isNewest() && !this.saved() && !this.saving()) this.#toast.error(errorSentence(error));
    }
  }
}

const formNameOf = (key: string | null): string => `skill:${key ?? 'new'}`;

const formOf = (saved: SavedSkill | null): SkillForm =>
  saved
    ? {
        ...BLANK_SKILL,
        name: saved.skill.name,
        key: saved.skill.key,
        description: saved.skill.description,
        body: saved.body,
        scope: scopeOfPath(saved.skill.path) ?? BLANK_SKILL.scope,
      }
    : BLANK_SKILL;

/** Those with which it did not work. */
async function failing<Item>(items: readonly Item[], work: (item: Item) => Promise<unknown>): Promise<Item[]> {
  const failed: Item[] = [];
  for (const item of items) {
    try {
      await work(item);
    } catch (error) {
      console.error('a file of a skill could not be changed', error);
      failed.push(item);
    }
  }
  return failed;
}
