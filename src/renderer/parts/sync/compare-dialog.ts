import { Component, inject, signal } from '@angular/core';
import { type AttentionChoice, type AttentionItem, isCanvasPath } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { attentionChoiceLabel, attentionFileName } from '../../app/sync/attention.ts';
import { Button } from '../../ui/controls/button.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';
import { Note } from '../../ui/status/note.ts';
import { LineDiffComponent } from '../chat/review/line-diff.ts';
import { FileViewerComponent } from '../viewer/file-viewer.ts';
import { CanvasVersion } from './canvas-version.ts';
import { cloudChanges } from './cloud-changes.ts';

interface Comparison {
  item: AttentionItem;
  /** Carries a choice out, and answers whether the item is dealt with. */
  choose: (choice: AttentionChoice) => Promise<boolean>;
}

/** Sets the version that was put aside against what the folder holds now. */
@Component({
  selector: 'cvl-compare-dialog',
  imports: [Button, CanvasVersion, DIALOG, FileViewerComponent, LineDiffComponent, Note],
  template: `
    @if (binary) {
      <h2 cvlDialogTitle>{{ title }}</h2>
      <div class="mt-3 grid grid-cols-2 gap-4">
        @for (version of versions; track version.label) {
          <section>
            <h3 class="mb-2 font-semibold">{{ version.label }}</h3>
            @if (version.path; as path) {
              <div class="h-[50vh] overflow-hidden rounded-lg border border-border">
                @if (isCanvas) {
                  <cvl-canvas-version [path]="path" [label]="version.label" />
                } @else {
                  <cvl-file-viewer [path]="path" />
                }
              </div>
            }
          </section>
        }
      </div>
      <footer cvlPlainFooter>
        @for (choice of choices; track choice) {
          <button cvlButton variant="outline" [disabled]="busy()" (click)="choose(choice)">{{ label(choice) }}</button>
        }
      </footer>
    } @else {
      <h2 cvlDialogTitle>Compare</h2>
      <p class="wrap-anywhere">{{ item.path }}</p>
      @if (failure(); as failure) {
        <p cvlNote="error" class="mt-3">{{ failure }}</p>
      } @else if (texts(); as texts) {
        <p class="mt-3">Lines with + are only in your version, lines with − only in the folder’s.</p>
        <div class="mt-2 max-h-[60vh] overflow-y-auto" tabindex="0" role="group" aria-label="Differences">
          <cvl-line-diff [before]="texts.page" [after]="texts.kept" />
        </div>
      }
    }
  `,
})
export class CompareDialogComponent {
  readonly #dialog = injectDialog<Comparison>();
  readonly #engine = inject(EngineService);
  protected readonly item = this.#dialog.context.item;
  protected readonly binary = this.item.content === 'bytes';
  protected readonly isCanvas = isCanvasPath(this.item.path);
  protected readonly versions = [
    { label: 'Your version', path: this.item.candidatePath },
    { label: 'In the folder now', path: this.item.path },
  ];
  protected readonly title = attentionFileName(this.item);
  protected readonly choices = this.item.choices.filter((choice) => choice !== 'review');
  protected readonly texts = signal<{ page: string; kept: string } | null>(null);
  protected readonly failure = signal<string | null>(null);
  protected readonly busy = signal(false);

  constructor() {
    if (!this.binary) void this.#load();
  }

  protected label(choice: AttentionChoice): string {
    return attentionChoiceLabel(this.item, choice);
  }

  protected async choose(choice: AttentionChoice): Promise<void> {
    this.busy.set(true);
    try {
      if (await this.#dialog.context.choose(choice)) this.#dialog.close();
    } finally {
      this.busy.set(false);
    }
  }

  async #load(): Promise<void> {
    await attempt({ told: this.failure }, async () => {
      const [page, kept] = await Promise.all([
        this.#engine.readPageMarkdown(this.item.path),
        cloudChanges(this.#engine).cloudCandidateText(this.item.id),
      ]);
      this.texts.set({ page, kept });
    });
  }
}
