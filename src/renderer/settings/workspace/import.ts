/*
 * Takes a folder or .zip from choice to finished import. Picking a source suggests a target
 * folder, asks the engine what kind of source it is and then runs a trial import for the preview;
 * editing the folder repeats the trial after a short pause. Detection, previews and the real
 * import share one turn counter, so a late answer to an older question is dropped. The import
 * itself needs a known source and kind, and its progress is read from the engine rather than kept
 * here.
 */
import { Component, computed, DestroyRef, inject, signal } from '@angular/core';
import type { ImportKind } from '@corvelane/protocol';
import { turns } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { ImportFailures, type ImportResult } from '../../parts/files/import-failures.ts';
import { Button } from '../../ui/controls/button.ts';
import { Field } from '../../ui/controls/field.ts';
import { importSourceName } from '../../ui/format/labels.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Note } from '../../ui/status/note.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { Progress } from '../../ui/status/progress.ts';
import { SettingsHeaderComponent, SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { importFolderFor } from './import-source.ts';

/**
 * Every restart of this pause drops the pending preview, so a folder name typed without a break
 * costs one trial import and not one for each keystroke.
 */
const TYPING_PAUSE_MS = 250;

/** Brings in notes that another program keeps, and tells beforehand what would come and what is there already. */
@Component({
  selector: 'cvl-import-settings',
  imports: [
    Button,
    Field,
    Icon,
    ImportFailures,
    Note,
    Progress,
    SettingsHeaderComponent,
    SettingsSectionComponent,
    TextInput,
  ],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header
      title="Import"
      description="Bring in an Obsidian vault, a Logseq graph, a Notion export or any folder of markdown. Pages are copied in as plain markdown; the originals are never changed."
    />
    <cvl-settings-section title="Source">
      <button sectionActions cvlButton variant="outline" [disabled]="importing()" (click)="pick()">
        Choose folder or .zip…
      </button>
      @if (source(); as source) {
        <dl class="cvl-facts">
          <dt>Source</dt>
          <dd class="font-mono break-all">{{ source }}</dd>
          <dt>Detected</dt>
          <dd role="status">{{ kind() ? sourceName(kind()!) : problem() ? 'Nothing to import' : 'Checking…' }}</dd>
        </dl>
        <cvl-field class="mt-4" label="Import into folder">
          <input
            cvlInput
            placeholder="Leave empty for the workspace root"
            [value]="folder()"
            [disabled]="importing()"
            (input)="setFolder($any($event.target).value)"
          />
        </cvl-field>
        @if (preview(); as preview) {
          <p class="mt-3" role="status">
            Will bring in <b>{{ preview.pages }}</b> pages and <b>{{ preview.assets }}</b> files.
            @if (preview.skipped.length) {
              {{ preview.skipped.length }} already exist here and stay untouched.
            }
            @if (preview.errors.length) {
              <span class="text-destructive">{{ preview.errors.length }} cannot go into this folder.</span>
            }
          </p>
        }
      }
      @if (progress(); as progress) {
        <div class="mt-3 grid gap-2">
          <div class="flex items-center justify-between">
            <span role="status">Importing {{ progress.done }} / {{ progress.total }}…</span>
            <button cvlButton variant="ghost" size="sm" edge="end" (click)="cancel()">Cancel</button>
          </div>
          <cvl-progress aria-label="Import" [value]="percent()" />
          <p class="cvl-meta truncate">{{ progress.path }}&nbsp;</p>
        </div>
      } @else if (source()) {
        <button cvlButton class="mt-3" [disabled]="!kind()" (click)="run()">Import</button>
      }
      @if (result(); as result) {
        <div cvlNote="success" class="mt-3">
          @if (result.cancelled) {
            Stopped after <b>{{ result.pages }}</b> pages and <b>{{ result.assets }}</b> files. Everything already
            imported stays.
          } @else {
            Imported <b>{{ result.pages }}</b> pages and <b>{{ result.assets }}</b> files.
          }
        </div>
        @if (result.skipped.length) {
          <button
            cvlButton
            variant="ghost"
            size="sm"
            edge="start"
            class="mt-2"
            [attr.aria-expanded]="showSkipped()"
            (click)="showSkipped.set(!showSkipped())"
          >
            Skipped {{ result.skipped.length }} that already existed
            <cvl-icon [name]="showSkipped() ? 'lucideChevronDown' : 'lucideChevronRight'" size="12" />
          </button>
          @if (showSkipped()) {
            <ul class="max-h-30 overflow-y-auto font-mono text-meta" tabindex="0" aria-label="Skipped">
              @for (path of result.skipped; track path) {
                <li>{{ path }}</li>
              }
            </ul>
          }
        }
        <cvl-import-failures [errors]="result.errors" />
      }
      @if (problem(); as problem) {
        <p cvlNote="error" class="mt-3">{{ problem }}</p>
      }
    </cvl-settings-section>
  `,
})
export class ImportSettings {
  readonly #engine = inject(EngineService);
  protected readonly sourceName = importSourceName;
  protected readonly source = signal<string | null>(null);
  protected readonly kind = signal<ImportKind | null>(null);
  protected readonly folder = signal('');
  protected readonly preview = signal<ImportResult | null>(null);
  protected readonly result = signal<ImportResult | null>(null);
  protected readonly problem = signal('');
  protected readonly showSkipped = signal(false);
  /** An import goes on in the engine when the person leaves, and is found again here. */
  protected readonly progress = this.#engine.importProgress;
  /**
   * Null means that no import is running, so one that was started before this page was opened also
   * disables the controls here.
   */
  protected readonly importing = computed(() => this.progress() !== null);
  /**
   * The defaults cover the time without an import, and the check for 0 avoids 0 / 0, which would
   * give NaN. With 3 of 8 done, 37.5 is rounded to 38.
   */
  protected readonly percent = computed(() => {
    const { done = 0, total = 0 } = this.progress() ?? {};
    return total === 0 ? 0 : Math.round((done / total) * 100);
  });
  /**
   * Each call starts a new turn and returns a function that tells whether that turn is still the
   * latest. Check it after every await before writing a signal.
   */
  readonly #begin = turns();
  #typing: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    // A pause still running would otherwise start a trial import for a page that is gone.
    inject(DestroyRef).onDestroy(() => clearTimeout(this.#typing));
  }

  protected async pick(): Promise<void> {
    this.result.set(null);
    this.problem.set('');
    this.showSkipped.set(false);
    const source = await this.#engine.pickImportSource();
    // A dismissed picker keeps the source, folder and preview chosen before; the turn begins only
    // after this, so a preview under way is not outdated either.
    if (source === null) return;
    const isNewest = this.#begin();
    this.source.set(source);
    // The suggestion replaces whatever was typed for the previous source: '/home/me/notes.zip'
    // gives 'notes'.
    this.folder.set(importFolderFor(source));
    // Back to null before detection starts, which keeps the Import button disabled and shows
    // 'Checking…' instead of the kind of the previous source.
    this.kind.set(null);
    this.preview.set(null);
    try {
      const kind = await this.#engine.detectImport(source);
      if (!isNewest()) return;
      this.kind.set(kind);
      // Takes a turn of its own and handles its own errors, so the catch below is in effect for a
      // failed detection.
      await this.#look();
    } catch (error) {
      if (isNewest()) this.problem.set(errorSentence(error));
    }
  }

  protected setFolder(folder: string): void {
    this.folder.set(folder);
    clearTimeout(this.#typing);
    // The field shows the new text at once; only the trial import waits for the pause.
    this.#typing = setTimeout(() => void this.#look(), TYPING_PAUSE_MS);
  }

  protected async run(): Promise<void> {
    const [source, kind] = [this.source(), this.kind()];
    // Repeats what the template already prevents, so that a call by another way cannot start a
    // second import or one without a detected kind.
    if (source === null || kind === null || this.importing()) return;
    // Together with the new turn below this stops both kinds of late preview: one still waiting
    // for its pause and one already asked for.
    clearTimeout(this.#typing);
    this.#begin(); // what is still being looked up is no longer of interest
    this.problem.set('');
    this.result.set(null);
    try {
      // Resolves when the import ends, also when it was cancelled, as the result carries that
      // flag. An empty folder after trimming stands for the workspace root.
      this.result.set(await this.#engine.runImport(source, kind, this.folder().trim()));
      // The counts said what would come in, and the result now says what did. After a failure they
      // stay, so the import can be tried again.
      this.preview.set(null);
    } catch (error) {
      this.problem.set(errorSentence(error));
    }
  }

  protected cancel(): void {
    // Only asks the engine to stop. The outcome arrives through the promise that run() is waiting
    // for, and progress stays visible until the engine clears it.
    this.#engine.cancelImport().catch((error: unknown) => this.problem.set(errorSentence(error)));
  }

  async #look(): Promise<void> {
    const [source, kind] = [this.source(), this.kind()];
    // Returning before a turn begins matters: typing a folder name while detection is still
    // running must not outdate that detection, which looks at the folder itself when it is done.
    if (source === null || kind === null) return;
    const isNewest = this.#begin();
    try {
      // The last argument makes this a trial: the same call as in run(), but its result is shown
      // as what would happen.
      const preview = await this.#engine.runImport(source, kind, this.folder().trim(), true);
      if (isNewest()) this.preview.set(preview);
    } catch (error) {
      if (isNewest()) this.problem.set(errorSentence(error));
    }
  }
}
