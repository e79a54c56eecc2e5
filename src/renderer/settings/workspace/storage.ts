/*
 * Offers three separate jobs on the open workspace: moving its folder, copying it as a backup, and
 * removing old history. Each has a flag that disables its button while it runs and a note for what
 * came of it, so one job neither blocks the others nor overwrites their message. Moving and
 * backing up go through the bridge, whereas history is pruned by the engine, after the number of
 * days is checked and the person has agreed.
 */
import { Component, inject, signal } from '@angular/core';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { Button } from '../../ui/controls/button.ts';
import { counted } from '../../ui/format/counted.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Note } from '../../ui/status/note.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsSectionComponent } from '../../ui/layout/settings.ts';

/**
 * The smallest cutoff accepted. The input's min attribute repeats this number, but the form is
 * novalidate, so the check in prune() is what enforces it; change both together.
 */
const LEAST_DAYS = 7;

@Component({
  selector: 'cvl-storage-settings',
  imports: [Button, Note, SettingsHeaderComponent, SettingsSectionComponent, TextInput],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Storage" />
    <cvl-settings-section
      title="Folder"
      description="Moving takes everything with it, then restarts the app in the new location."
    >
      <button sectionActions cvlButton variant="outline" [disabled]="moving()" (click)="move()">Move workspace…</button>
      <p class="font-mono break-all">{{ path() }}</p>
      @if (moveNote(); as note) {
        <p cvlNote="error" class="mt-2">{{ note }}</p>
      }
    </cvl-settings-section>
    <cvl-settings-section title="Backup" description="Copies files, history and trash to a dated folder.">
      <button sectionActions cvlButton variant="outline" [disabled]="backingUp()" (click)="backUp()">
        {{ backingUp() ? 'Copying…' : 'Back up now…' }}
      </button>
      @if (backupNote(); as note) {
        <p cvlNote class="break-all">{{ note }}</p>
      }
    </cvl-settings-section>
    <cvl-settings-section
      title="History retention"
      description="Compacting removes applied and rejected entries older than the cutoff. Pending proposals stay."
    >
      <form novalidate class="flex items-center gap-2" (submit)="$event.preventDefault(); prune()">
        <label for="prune-days">Older than</label>
        <input
          cvlInput
          class="w-18"
          id="prune-days"
          type="number"
          min="7"
          [value]="days()"
          (input)="days.set($any($event.target).value)"
        />
        <span class="grow">days</span>
        <button cvlButton variant="destructive" type="submit" [disabled]="pruning()">
          {{ pruning() ? 'Compacting…' : 'Compact now' }}
        </button>
      </form>
      @if (pruneNote(); as note) {
        <p cvlNote class="mt-2">{{ note }}</p>
      }
    </cvl-settings-section>
  `,
})
export class StorageSettings {
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #confirm = inject(ConfirmService);

  protected readonly path = signal('');
  protected readonly moving = signal(false);
  protected readonly moveNote = signal('');
  protected readonly backingUp = signal(false);
  protected readonly backupNote = signal('');
  /**
   * Kept as text, as the input delivers it, so a half-typed or empty value can stand in the field;
   * prune() turns it into a number.
   */
  protected readonly days = signal('90');
  protected readonly pruning = signal(false);
  protected readonly pruneNote = signal('');

  constructor() {
    // The path arrives after the first render, so the line is empty until then, and stays so when
    // no workspace path is reported.
    void this.#bridge.appState().then(({ workspacePath }) => this.path.set(workspacePath ?? ''));
  }

  /** After a move the application starts again, so this never comes to an end. */
  protected async move(): Promise<void> {
    this.moving.set(true);
    this.moveNote.set('');
    // A thrown error is given the same shape as a refusal, so the next line can show either one.
    const refused = await this.#bridge.moveWorkspace().catch((error: unknown) => ({ error: errorSentence(error) }));
    if (refused) this.moveNote.set(refused.error);
    // Reached when the app did not restart: the button has to work again for another try.
    this.moving.set(false);
  }

  protected async backUp(): Promise<void> {
    this.backingUp.set(true);
    this.backupNote.set('');
    // Failures become an object with an error here too, which leaves three cases: an error, a
    // path, or nothing.
    const outcome = await this.#bridge.backupWorkspace().catch((error: unknown) => ({ error: errorSentence(error) }));
    // With nothing answered there is neither a success nor an error to report, and the note stays
    // empty.
    if (outcome) this.backupNote.set('error' in outcome ? outcome.error : `Backed up to ${outcome.path}.`);
    this.backingUp.set(false);
  }

  protected async prune(): Promise<void> {
    // Reads the leading whole number: '30.9' becomes 30, and an empty field becomes NaN.
    const days = Number.parseInt(this.days(), 10);
    // Written as a negation so that NaN is turned away as well: NaN >= 7 is false, but so is NaN <
    // 7, and a plain 'less than' test would let an empty field through. 7 itself passes, 6 does
    // not.
    if (!(days >= LEAST_DAYS)) return this.pruneNote.set(`Pick at least ${LEAST_DAYS} days.`);
    const agreed = await this.#confirm.ask({
      title: `Remove history entries older than ${days} days?`,
      body: 'This cannot be undone. Pending proposals always stay.',
      confirmLabel: 'Remove entries',
    });
    // The busy flag is set only after this, so declining leaves nothing to undo. A note from an
    // earlier run stays as it was.
    if (!agreed) return;
    this.pruning.set(true);
    try {
      const removed = await this.#engine.pruneHistory(days);
      this.pruneNote.set(`Removed ${counted(removed, 'entry', 'entries')}.`);
    } catch (error) {
      this.pruneNote.set(errorSentence(error));
    } finally {
      // Runs after a failure too, otherwise the button would stay on 'Compacting…'.
      this.pruning.set(false);
    }
  }
}
