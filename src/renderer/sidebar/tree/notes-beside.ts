import { Component, inject, signal } from '@angular/core';
import type { ImportKind } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { quietMoment } from '../../app/start/quiet-moment.ts';
import { Button } from '../../ui/controls/button.ts';
import { ToastService } from '../../ui/overlays/toast.ts';

/** Offers the notes that stand in the folder of an empty workspace. Without them somebody's own notes seem to be gone. */
@Component({
  selector: 'cvl-notes-beside',
  imports: [Button],
  host: { class: 'block px-1.5 text-meta' },
  template: `
    @if (found(); as notes) {
      <p class="my-2" role="status">
        This folder holds {{ notes.pages }} {{ notes.pages === 1 ? 'page' : 'pages' }} already. Corvelane can copy them
        into your workspace, and leaves the originals as they are.
      </p>
      <button cvlButton size="sm" variant="outline" [disabled]="busy()" (click)="bringIn(notes)">Bring them in</button>
    }
  `,
})
export class NotesBeside {
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #toast = inject(ToastService);
  protected readonly found = signal<{ folder: string; kind: ImportKind; pages: number } | null>(null);
  protected readonly busy = signal(false);

  constructor() {
    // A folder may hold much else, and nobody waits for this.
    inBackground(
      'Looking for notes in the folder',
      quietMoment().then(() => this.#look()),
    );
  }

  async #look(): Promise<void> {
    const { workspacePath: folder } = await this.#bridge.appState();
    if (folder === null) return;
    const notes = await this.#engine.findNotes(folder);
    if (notes.pages > 0) this.found.set({ folder, ...notes });
  }

  protected async bringIn({ folder, kind }: { folder: string; kind: ImportKind }): Promise<void> {
    this.busy.set(true);
    try {
      const { errors } = await this.#engine.runImport(folder, kind);
      const [first] = errors;
      if (first) this.#toast.error(`${errors.length} could not be brought in. ${first.path}: ${first.message}`);
    } catch (error) {
      this.#toast.error(errorSentence(error));
    } finally {
      this.busy.set(false);
    }
  }
}
