import { Component, inject, signal } from '@angular/core';
import type { ImportKind } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { quietMoment } from '../../app/start/quiet-moment.ts';
import { Button } from '../../ui/controls/button.ts';
import { ToastService } from '../../ui/overlays/toast.ts';

/** Where this device remembers the folder in which it last looked long and found no notes, and when. */
const NONE_IN = 'cvl-no-notes-in';
/** To look for notes takes reading the whole folder. Where that takes so long, it is not worth it after each start. */
const LONG_MS = 5000;
const LOOK_AGAIN_MS = 7 * 24 * 60 * 60 * 1000;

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
    if (folder === null || hadNone(folder)) return;
    const began = performance.now();
    const notes = await this.#engine.findNotes(folder);
    if (notes.pages > 0) this.found.set({ folder, ...notes });
    else if (performance.now() - began > LONG_MS) localStorage.setItem(NONE_IN, JSON.stringify([folder, Date.now()]));
  }

  protected async bringIn({ folder, kind }: { folder: string; kind: ImportKind }): Promise<void> {
    await attempt({ told: this.#toast, busy: this.busy }, async () => {
      const { errors } = await this.#engine.runImport(folder, kind);
      const [first] = errors;
      if (first) this.#toast.error(`${errors.length} could not be brought in. ${first.path}: ${first.message}`);
    });
  }
}

function hadNone(folder: string): boolean {
  const [before, at] = JSON.parse(localStorage.getItem(NONE_IN) ?? '[]') as [string?, number?];
  return before === folder && Date.now() - (at ?? 0) < LOOK_AGAIN_MS;
}
