import { inject, Service } from '@angular/core';
import { type Checkpoint, isCanvasPath } from '@corvelane/protocol';
import { logged } from '../../../app/engine/connection/reads.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';

type Theme = 'light' | 'dark';

export const isProposedCanvas = ({ intent, pagePath }: Checkpoint): boolean =>
  intent === 'write' && isCanvasPath(pagePath);

/** What agents propose to change. A canvas that cannot be shown is never applied. */
@Service()
export class ProposedChanges {
  readonly #engine = inject(EngineService);
  readonly #reported = new Set<string>();

  /** The address of the proposed canvas's picture, or null when there is none to show. */
  async picture({ id, after }: Checkpoint, theme: Theme = 'light'): Promise<string | null> {
    try {
      return await this.draw(after, theme);
    } catch (error) {
      this.#report(id, error);
      return null;
    }
  }

  /** Null for a text that is no canvas. */
  async draw(text: string, theme: Theme): Promise<string | null> {
    const { parseCanvasDocument, canvasPicture } = await import('../../canvas/canvas-picture.ts');
    const canvas = parseCanvasDocument(text);
    return canvas.ok ? canvasPicture(canvas, theme) : null;
  }

  /** One after the other; the first that fails ends it. */
  async applyAll(checkpoints: readonly Checkpoint[]): Promise<void> {
    for (const checkpoint of checkpoints) {
      if (isProposedCanvas(checkpoint) && (await this.picture(checkpoint)) === null) continue;
      await this.#engine.applyCheckpoint(checkpoint.id);
    }
  }

  /** The agent hears of it and tries again. */
  #report(id: string, error: unknown): void {
    if (this.#reported.has(id)) return;
    this.#reported.add(id);
    const message = error instanceof Error ? error.message : String(error);
    this.#engine.reportCanvasRenderFailure(id, message).catch((failure: unknown) => {
      this.#reported.delete(id);
      logged('a canvas that does not draw could not be reported')(failure);
    });
  }
}
