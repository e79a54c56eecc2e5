import {
  afterNextRender,
  afterRenderEffect,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  Injector,
  linkedSignal,
  untracked,
} from '@angular/core';
import { ProseLinks } from '../../../app/markdown/prose-links.ts';
import { TIMELINE_MARKER } from '../../../ui/agents/timeline-marker.ts';
import { CardFrame } from '../cards/card-frame.ts';
import { CHAT } from '../chat-around.ts';
import { PersonMessage } from './person-message.ts';
import { RelayedNote } from './relayed-note.ts';
import { Reply } from './reply.ts';
import type { CardOf } from '../cards/transcript-card.ts';
import { rowsToFill } from './rows-to-draw.ts';
import type { TranscriptEntry } from './transcript-model.ts';

interface Row {
  key: string;
  /** Nothing for the reply that streams in now. */
  entry: TranscriptEntry | null;
}

/** How much of a conversation is drawn at first, and then added at a time above that: a little more than fits the window. */
const AT_ONCE = 1.2;

/** One conversation as a single column, with the reply that streams in now at its end. */
@Component({
  selector: 'cvl-transcript',
  imports: [CardFrame, PersonMessage, RelayedNote, Reply, TIMELINE_MARKER],
  hostDirectives: [ProseLinks],
  host: { class: 'cvl-transcript' },
  template: `
    @for (row of shown(); track row.key) {
      <div class="cvl-transcript-row" [attr.data-goes-on]="(isReply(row) && isReply(shown()[$index - 1])) || null">
        @if (isReply(row)) {
          <cvl-reply [entry]="row.entry" />
        } @else if (row.entry!.digest || row.entry!.relayed) {
          <cvl-relayed-note [entry]="row.entry!" />
        } @else {
          <cvl-person-message [entry]="row.entry!" />
        }
      </div>
    }
    @if (thinks()) {
      <div class="cvl-thinking" role="status" data-thinking>
        <i class="cvl-spinner"></i><span class="cvl-shimmer">Thinking…</span>
        @if (chat.view.waitingNote(); as note) {
          <span data-waiting-note>{{ note }}</span>
        }
      </div>
    }
    @for (card of looseCards(); track card.id) {
      <cvl-card-frame [card]="card" />
    }
  `,
})
export class TranscriptComponent {
  protected readonly chat = inject(CHAT);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  readonly #injector = inject(Injector);

  readonly #rows = computed((): Row[] => {
    const entries = this.chat.entries();
    const begun = new Set<string>();
    const rows = entries.map((entry): Row => {
      // The first entry of a run takes the place of its live reply, which then need not be drawn anew.
      const { id, role, runId } = entry;
      if (role !== 'assistant' || !runId || begun.has(runId)) return { key: id, entry };
      begun.add(runId);
      return { key: `run ${runId}`, entry };
    });
    // The reply is stored a moment before its run is over.
    const runId = this.chat.view.run()?.id ?? '';
    const isLive = this.chat.liveBlocks().length > 0 && !begun.has(runId);
    return isLive ? [...rows, { key: `run ${runId}`, entry: null }] : rows;
  });
  /** Rows at the beginning that are not drawn yet: a long conversation opens at its end at once. */
  readonly #undrawn = linkedSignal({
    source: computed(() => `${this.chat.threadId()} ${this.#rows().length > 0}`),
    computation: () => untracked(() => this.#above(this.#rows().length)),
  });
  protected readonly shown = computed(() => this.#rows().slice(this.#undrawn()));

  /** Nobody needs to be told twice that something goes on: a step that runs shows it, and a reply that is there is over. */
  protected readonly thinks = computed(() => {
    const { view, entries } = this.chat;
    if (!view.busy()) return false;
    const newest = entries().at(-1);
    if (newest?.role === 'assistant' && newest.runId === view.run()?.id) return false;
    const last = view.live().at(-1);
    return last?.kind !== 'reasoning' && !(last?.kind === 'tool' && last.state === 'running');
  });
  protected readonly looseCards = computed(() =>
    this.chat.looseQuestions().map((question): CardOf<'question'> => ({ kind: 'question', id: question.id, question })),
  );

  constructor() {
    let waiting = 0;
    afterRenderEffect(() => {
      if (this.#undrawn() === 0) return;
      cancelIdleCallback(waiting);
      waiting = requestIdleCallback(() => this.#drawMore());
    });
    inject(DestroyRef).onDestroy(() => cancelIdleCallback(waiting));
  }

  /** How many rows stay undrawn above those that are drawn next, which end at a row. */
  #above(end: number): number {
    const entries = this.#rows().map(({ entry }) => entry ?? { parts: [] });
    return end - rowsToFill(entries, end, AT_ONCE * innerHeight);
  }

  #drawMore(): void {
    const scroller = this.#host.closest('.cvl-scroll');
    // Elsewhere the browser itself holds on to what is in sight.
    const heightAtTop = scroller?.scrollTop === 0 ? scroller.scrollHeight : null;
    this.#undrawn.update((undrawn) => this.#above(undrawn));
    if (heightAtTop === null) return;
    const stay = (): unknown => (scroller!.scrollTop ||= scroller!.scrollHeight - heightAtTop);
    afterNextRender(stay, { injector: this.#injector });
  }

  /** Scrolls to what waits for a decision. */
  show(reviewId: string): void {
    this.#undrawn.set(0);
    const scroll = (): void => this.#placeOf(reviewId)?.scrollIntoView({ behavior: 'smooth', block: 'center' });
    afterNextRender(scroll, { injector: this.#injector });
  }

  /** Takes the keyboard to what waits for a decision. */
  focus(reviewId: string): void {
    this.#placeOf(reviewId)?.focus({ preventScroll: true });
  }

  #placeOf(reviewId: string): HTMLElement | null {
    return this.#host.querySelector(`[data-review="${CSS.escape(reviewId)}"]`);
  }

  protected isReply(row: Row | undefined): boolean {
    if (!row?.entry) return row !== undefined;
    const { role, digest, relayed } = row.entry;
    return role === 'assistant' && !digest && !relayed;
  }
}
