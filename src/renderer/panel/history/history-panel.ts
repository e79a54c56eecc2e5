import { DatePipe } from '@angular/common';
import {
  afterRenderEffect,
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  linkedSignal,
  viewChild,
} from '@angular/core';
import { type CheckpointGist, isCanvasPath } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { DOWN, placeAfter } from '../../ui/behaviour/roving.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { VirtualRows } from '../../ui/behaviour/virtual-rows.ts';
import { openPagePath } from '../open-page-path.ts';
import { authorIcon, authorOf, canvasRows, changeSummary } from './change-summary.ts';
import { DiffLines } from '../../parts/chat/review/diff-lines.ts';
import { LineDiffComponent } from '../../parts/chat/review/line-diff.ts';

/** What happened to the open document: who changed it, when and how, and the way back. */
@Component({
  selector: 'cvl-history-panel',
  imports: [Button, DatePipe, DiffLines, EmptyState, Icon, LineDiffComponent, Tooltip, VirtualRows],
  host: { class: 'flex min-h-0 grow flex-col' },
  template: `
    @if (path() === null) {
      <div cvlEmptyState><cvl-icon name="lucideHistory" size="24" />Open a page to see its history.</div>
    } @else if (rows().length) {
      <div class="cvl-scroll max-h-56 shrink-0 px-2 py-2">
        <div
          role="listbox"
          aria-label="Changes"
          [cvlVirtualRows]="rows().length"
          rowHeight="44"
          [kept]="[selectedIndex()]"
          #list="cvlVirtualRows"
          (keydown)="onKey($event)"
        >
          @for (line of list.shownOf(rows()); track line.item.entry.id) {
            @let index = line.index;
            @let row = line.item;
            <button
              role="option"
              class="cvl-change"
              [id]="'cvl-change-' + row.entry.id"
              [attr.aria-selected]="index === selectedIndex()"
              [tabindex]="index === selectedIndex() ? 0 : -1"
              [style.top.px]="list.topOf(index)"
              (click)="selectedId.set(row.entry.id)"
            >
              <cvl-icon [name]="row.icon" size="14" [class.text-primary]="row.entry.actor.kind === 'agent'" />
              <span class="cvl-label">{{ row.author }}</span>
              <span class="cvl-label cvl-meta">
                {{ row.entry.endedAt | date: 'MMM d, HH:mm' }} · {{ row.summary }}
              </span>
            </button>
          }
        </div>
      </div>
    } @else {
      <div cvlEmptyState>
        <cvl-icon name="lucideHistory" size="24" />
        <span>No history yet.{{ awaitingEntry() ? ' Edits are grouped into entries after a short pause.' : '' }}</span>
      </div>
    }
    @if (path() !== null && selected(); as entry) {
      <header class="flex shrink-0 items-center gap-1 border-t border-line px-4 py-2">
        <span class="cvl-label cvl-meta">{{ entry.endedAt | date: 'medium' }}</span>
        @if (entry.runId; as runId) {
          <button
            cvlButton
            variant="ghost"
            size="sm"
            cvlTooltip="Open the conversation behind this change"
            (click)="viewRun(runId)"
          >
            Conversation
          </button>
        }
        @if (undoable(entry)) {
          <button cvlButton variant="ghost" size="sm" cvlTooltip="Take back this change alone" (click)="undo(entry)">
            Undo
          </button>
        }
        <span [cvlTooltip]="restorable(entry) ? '' : 'No longer in the trash.'">
          <button cvlButton variant="outline" size="sm" [disabled]="!restorable(entry)" (click)="restore(entry)">
            Restore
          </button>
        </span>
      </header>
      <div #changes class="cvl-scroll min-h-0 grow px-4 pb-4" tabindex="0" role="region" aria-label="What changed">
        @if (whole(); as change) {
          @if (canvasRows(change); as elements) {
            <cvl-diff-lines [rows]="elements" />
          } @else {
            <cvl-line-diff [before]="change.before" [after]="change.after" />
          }
        }
      </div>
    }
  `,
})
export class HistoryPanelComponent {
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);

  protected readonly path = openPagePath();
  readonly #read = liveRead(async () => {
    const path = this.path();
    this.#engine.historyVersion();
    return path === null ? [] : this.#engine.historyOf(path);
  });
  readonly #entries = computed((): readonly CheckpointGist[] => this.#read() ?? []);
  /** Edits are grouped before they are recorded. */
  protected readonly awaitingEntry = linkedSignal({ source: this.path, computation: () => false });
  protected readonly rows = computed(() =>
    this.#entries().map((entry) => ({
      entry,
      author: authorOf(entry),
      icon: authorIcon(entry),
      summary: changeSummary(entry),
    })),
  );
  /** Kept while its entry is listed, else the newest. */
  protected readonly selectedId = linkedSignal<readonly CheckpointGist[], string | null>({
    source: this.#entries,
    computation: (entries, previous) => entries.find(({ id }) => id === previous?.value)?.id ?? entries[0]?.id ?? null,
  });
  protected readonly selectedIndex = computed(() => this.#entries().findIndex(({ id }) => id === this.selectedId()));
  protected readonly selected = computed(() => this.#entries()[this.selectedIndex()]);
  /** With its texts; until they are read, the one that was chosen before. */
  protected readonly whole = liveRead(async () => {
    const id = this.selectedId();
    return id === null ? null : this.#engine.checkpoint(id);
  });
  protected readonly canvasRows = canvasRows;
  private readonly changes = viewChild<ElementRef<HTMLElement>>('changes');

  constructor() {
    afterRenderEffect(() => {
      if (this.whole()) this.#showFirstChange();
    });
    effect(() => {
      if (this.#entries().length) this.awaitingEntry.set(false);
    });
    const stop = this.#engine.onEngineEvent((event) => {
      const isMine = event.type === 'page.changed' && event.origin === 'local' && event.path === this.path();
      if (isMine) this.awaitingEntry.set(true);
    });
    inject(DestroyRef).onDestroy(stop);
  }

  /** A long text is listed whole, and may have changed only near its end. */
  #showFirstChange(): void {
    const changes = this.changes()?.nativeElement;
    if (!changes) return;
    changes.scrollTop = 0;
    // Lines out of sight have no height yet that could be counted.
    changes.querySelector('ins, del')?.scrollIntoView({ block: 'center' });
  }

  protected onKey(event: KeyboardEvent): void {
    const next = placeAfter(event.key, this.selectedIndex(), this.rows().length, DOWN);
    if (next === undefined) return;
    event.preventDefault();
    const { id } = this.rows()[next]!.entry;
    this.selectedId.set(id);
    // The row may first have to be drawn.
    requestAnimationFrame(() => document.getElementById(`cvl-change-${id}`)?.focus());
  }

  /** What went to the trash comes back from there, while it is there. */
  protected restorable({ intent, before, trashId }: CheckpointGist): boolean {
    return intent !== 'delete' || before !== '' || this.#engine.trash().some(({ id }) => id === trashId);
  }

  /** The text before the first change stands in no other entry. */
  protected undoable({ intent, before, pagePath }: CheckpointGist): boolean {
    return intent === 'write' && before !== '' && !isCanvasPath(pagePath);
  }

  protected undo({ id }: CheckpointGist): Promise<boolean> {
    return attempt({ told: this.#toast }, () => this.#engine.undoCheckpoint(id));
  }

  protected async restore(entry: CheckpointGist): Promise<void> {
    const agreed = await this.#confirm.ask({
      title: 'Restore the page to this version?',
      body: 'The current text becomes a new history entry, so nothing is lost.',
      confirmLabel: 'Restore',
      destructive: false,
    });
    if (agreed) await attempt({ told: this.#toast }, () => this.#engine.restoreCheckpoint(entry.id));
  }

  protected viewRun(runId: string): Promise<boolean> {
    return attempt({ told: this.#toast }, () => this.#ui.openRun(runId));
  }
}
