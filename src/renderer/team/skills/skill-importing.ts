import { computed, DestroyRef, inject, Injectable, signal } from '@angular/core';
import type { SkillSearchResult } from '@corvelane/protocol';
import { turns } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { skillChanges } from '../skill-changes.ts';
import { asMarkdown, type FoundSkill, isSkillName, linkedFile, ownPageFirst } from './found-skills.ts';
import { SKILLS_DIRECTORY_NAME, suggestedBeside } from './suggested-skills.ts';

/** Whoever pauses for so long has finished typing. */
const TYPING_MS = 500;

interface Shown {
  readonly skill: FoundSkill;
  readonly file: string;
  /** Null while the first file is read; the one before stays until the next is there. */
  readonly content: { readonly file: string; readonly markdown: string | null } | null;
}

/** Finds skills elsewhere, lets the person read them, and installs what was read. */
@Injectable()
export class SkillImporting {
  readonly #engine = inject(EngineService);
  readonly #changes = skillChanges(this.#engine);
  /** An answer to what the box no longer says is nobody's. */
  readonly #lookUps = turns();
  readonly #reads = turns();
  #typing: ReturnType<typeof setTimeout> | undefined;

  readonly source = signal('');
  readonly searching = signal(false);
  readonly previewing = signal(false);
  readonly installing = signal(false);
  readonly error = signal<string | null>(null);
  readonly results = signal<SkillSearchResult[] | null>(null);
  /** The source that was looked at, as the engine names it. Files are read and installed from there. */
  readonly #previewed = signal<string | null>(null);
  readonly found = signal<FoundSkill[]>([]);
  readonly chosen = signal<readonly string[]>([]);
  readonly shown = signal<Shown | null>(null);
  /** The name of a skill that was asked for and is still looked up. */
  readonly opening = signal<string | null>(null);

  readonly isSearch = computed(() => isSkillName(this.source()));
  readonly canLookUp = computed(() => this.source().trim() !== '' && !this.searching() && !this.previewing());
  readonly suggested = computed(() => (this.source().trim() ? [] : suggestedBeside(this.#engine.skills())));
  readonly isReading = computed(() => this.shown() !== null || this.opening() !== null);
  /** Whoever reads one skill installs that one. */
  readonly installKeys = computed(() => {
    const shown = this.shown();
    if (shown) return [shown.skill.key];
    return this.opening() === null ? this.chosen() : [];
  });
  readonly canInstall = computed(
    () => this.#previewed() !== null && this.installKeys().length > 0 && !this.installing(),
  );

  constructor() {
    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.#typing);
      this.#lookUps();
    });
  }

  readonly isInstalled = (key: string): boolean => this.#engine.skills().some((skill) => skill.key === key);

  /** For every key typed. */
  setSource(source: string): void {
    this.#begin(source);
    if (source.trim()) this.#typing = setTimeout(() => void this.lookUp(), TYPING_MS);
  }

  choose(source: string): Promise<void> {
    this.#begin(source);
    return this.lookUp();
  }

  async lookUp(): Promise<void> {
    clearTimeout(this.#typing);
    if (this.canLookUp()) await (this.isSearch() ? this.#search() : this.#preview());
  }

  /** Straight to the skill, when the source holds only that one. */
  async openOn({ source, name }: { source: string; name: string }): Promise<void> {
    this.opening.set(name);
    this.source.set(source);
    await this.#preview();
    const [only, ...others] = this.found();
    if (only && !others.length && this.opening() !== null) void this.show(only);
    this.opening.set(null);
  }

  async browse(): Promise<void> {
    const folder = await this.#engine.pickFolder('Choose a skill folder', 'Import from this folder');
    if (folder !== null) await this.choose(`local:${folder}`);
  }

  toggle(key: string, isChosen: boolean): void {
    this.chosen.update((keys) => [...keys.filter((other) => other !== key), ...(isChosen ? [key] : [])]);
  }

  async show(skill: FoundSkill, file = skill.files[0]): Promise<void> {
    const source = this.#previewed();
    if (source === null || file === undefined) return;
    const isNewest = this.#reads();
    const before = this.shown();
    this.shown.set({ skill, file, content: before?.skill === skill ? before.content : null });
    try {
      const text = await this.#changes.readSkillImportFile(source, skill.key, file);
      if (isNewest()) this.shown.set({ skill, file, content: { file, markdown: asMarkdown(file, text) } });
    } catch (error) {
      if (!isNewest()) return;
      this.closeShown();
      this.error.set(errorSentence(error));
    }
  }

  closeShown(): void {
    this.#reads();
    this.opening.set(null);
    this.shown.set(null);
  }

  /** A link in what is read leads to another file of the same skill, or nowhere: never into the workspace. */
  readonly follow = (target: string): boolean => {
    const shown = this.shown();
    const file = shown && linkedFile(shown.file, target, shown.skill.files);
    if (file) void this.show(shown.skill, file);
    return true;
  };

  /** Answers how many were installed; null when it did not work. */
  async install(): Promise<number | null> {
    const source = this.#previewed();
    if (source === null || !this.canInstall()) return null;
    this.installing.set(true);
    this.error.set(null);
    try {
      const installed = await this.#changes.importSkills(source, [...this.installKeys()]);
      if (installed.length > 0) return installed.length;
      this.error.set('Nothing was installed: the key is built into the app, or cannot be used.');
      return null;
    } catch (error) {
      this.error.set(errorSentence(error));
      return null;
    } finally {
      this.installing.set(false);
    }
  }

  /** Nothing found for the text before belongs to the new one. */
  #begin(source: string): void {
    clearTimeout(this.#typing);
    this.#lookUps();
    this.searching.set(false);
    this.previewing.set(false);
    this.source.set(source);
    this.results.set(null);
    this.#previewed.set(null);
    this.found.set([]);
    this.chosen.set([]);
    this.error.set(null);
    this.closeShown();
  }

  async #search(): Promise<void> {
    const isNewest = this.#lookUps();
    this.searching.set(true);
    this.error.set(null);
    try {
      const results = await this.#changes.searchSkills(this.source().trim());
      if (isNewest()) this.results.set(results);
    } catch {
      if (isNewest()) this.error.set(`${SKILLS_DIRECTORY_NAME} did not answer. Paste a skill URL instead.`);
    } finally {
      if (isNewest()) this.searching.set(false);
    }
  }

  async #preview(): Promise<void> {
    const isNewest = this.#lookUps();
    this.previewing.set(true);
    this.error.set(null);
    try {
      const { source, skills } = await this.#changes.previewSkillImport(this.source().trim());
      if (!isNewest()) return;
      this.#previewed.set(source);
      this.found.set(
        skills.map((skill) => ({
          ...skill,
          files: ownPageFirst(skill.files),
          replaces: this.isInstalled(skill.key),
        })),
      );
      this.chosen.set(skills.length === 1 ? skills.map(({ key }) => key) : []);
    } catch (error) {
      if (isNewest()) this.error.set(errorSentence(error));
    } finally {
      if (isNewest()) this.previewing.set(false);
    }
  }
}
