/*
 * Shows the definition of done as rows that can be ticked, reworded, removed and added to, while
 * agents change the same list. Items have no id, so their text is their name, and each change is
 * sent under the name the item has at that moment. Two pieces of local state bridge the gap to the
 * list: the row being written in, which is held in place if its item vanishes, and the rewordings
 * sent from here that the list may not show yet. Every change goes through one runner, mostly with
 * a callback that puts the field right again.
 */
import { Component, computed, DestroyRef, inject, input, signal } from '@angular/core';
import type { DoneBy, DoneItem, DoneItemOp, ProjectDetail } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { projectChanges } from '../../parts/work/project-changes.ts';
import { progressLabel } from '../../parts/work/project-labels.ts';
import { toggled } from '../../ui/behaviour/toggled.ts';
import { Checkbox } from '../../ui/controls/choices.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { COLLAPSIBLE } from '../../ui/layout/collapsible.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { changeRunner } from '../changes.ts';
import { projectFileFace } from '../project-groups.ts';

const DONE_BY_LABELS: Readonly<Record<DoneBy, string>> = {
  review: 'the review',
  coordinator: 'the coordinator',
  person: 'you',
};

/** What must be true for a project to be done, as a list to write in. Agents write in it at the same time. */
@Component({
  selector: 'cvl-project-done-tab',
  imports: [Checkbox, COLLAPSIBLE, Icon, IconButton, Tooltip],
  host: { class: 'cvl-project-part' },
  template: `
    <header>
      <h2>Definition of done</h2>
      <span class="cvl-meta num">{{ count() }}</span>
    </header>
    @if (items().length) {
      <ul class="cvl-done-list">
        @for (item of items(); track item.text) {
          <li [attr.data-done]="item.status === 'done' ? '' : null">
            <input
              #box
              cvlCheckbox
              type="checkbox"
              [attr.aria-label]="item.text"
              [checked]="item.status === 'done'"
              (change)="tick(item, box)"
            />
            <textarea
              #words
              rows="1"
              [attr.aria-label]="'Item: ' + item.text"
              [value]="item.text"
              (input)="written.set({ item, place: $index, text: words.value })"
              (keydown.enter)="leave($event)"
              (keydown.control.enter)="leave($event)"
              (keydown.meta.enter)="leave($event)"
              (blur)="reword(item, words)"
            ></textarea>
            <button
              cvlIconButton="lucideX"
              small
              iconSize="12"
              [attr.aria-label]="'Remove ' + item.text"
              cvlTooltip="Remove this item"
              (click)="remove(item)"
            ></button>
            @if (item.status === 'done' && (item.evidence || item.by)) {
              <div cvlCollapsible [expanded]="opened().has(item.text)" (expandedChange)="setOpened(item.text, $event)">
                <button cvlCollapsibleTrigger class="cvl-meta" [attr.aria-label]="'Evidence for ' + item.text">
                  Evidence<cvl-icon name="lucideChevronRight" size="12" />
                </button>
                <div cvlCollapsibleContent>
                  @if (item.evidence; as evidence) {
                    <p class="select-text">{{ withoutLinks(evidence.text) }}</p>
                    @for (file of filesOf(evidence.paths); track file.path) {
                      <button class="cvl-link" [cvlTooltip]="file.path" (click)="ui.open(file.path)">
                        <cvl-icon [name]="file.icon" size="14" [style.color]="file.color" />{{ file.title }}
                      </button>
                    }
                  }
                  @if (item.by; as by) {
                    <p class="cvl-meta">Marked by {{ names[by] }}</p>
                  }
                </div>
              </div>
            }
          </li>
        }
      </ul>
    } @else {
      <p class="cvl-meta">Nothing yet. The coordinator writes the first items in its first reply.</p>
    }
    <label class="cvl-add-item">
      <cvl-icon name="lucidePlus" size="14" />
      <input #entry aria-label="Add an item" placeholder="Add an item" (keydown.enter)="add(entry, $any($event))" />
    </label>
  `,
})
export class ProjectDoneTabComponent {
  readonly detail = input.required<ProjectDetail>();

  protected readonly ui = inject(UiStateService);
  readonly #changes = projectChanges(inject(EngineService));
  readonly #confirm = inject(ConfirmService);
  readonly #runner = changeRunner(inject(ToastService));

  protected readonly names = DONE_BY_LABELS;
  /** The row that somebody is writing in. */
  protected readonly written = signal<{ item: DoneItem; place: number; text: string } | null>(null);
  protected readonly opened = signal<ReadonlySet<string>>(new Set());
  /** The new text of each item that was reworded here, until the list has it. */
  readonly #reworded = new Map<string, string>();

  /** An agent may reword or remove the very item that somebody is writing in. Its row stays until it is left. */
  protected readonly items = computed((): readonly DoneItem[] => {
    // Take A, B, C with somebody typing in B at place 1. If an agent removes B, the list becomes
    // A, C and B is put back at 1, so the field keeps its focus and text. If B was reworded to D,
    // both B and D show until the row is left.
    const { items } = this.detail();
    const written = this.written();
    return !written || this.#has(written.item.text) ? items : items.toSpliced(written.place, 0, written.item);
  });
  protected readonly count = computed(() => {
    // Counts the real list and not `items()`, so a row that is only held for writing does not
    // alter the progress. An empty list has no label.
    const { items } = this.detail();
    return items.length ? progressLabel(items.filter(({ status }) => status === 'done').length, items.length) : '';
  });

  constructor() {
    // A row that goes with its screen is never left by the focus.
    inject(DestroyRef).onDestroy(() => {
      // `written` is null once a row was left, so nothing is sent twice.
      const written = this.written();
      if (written) this.#reword(written.item, written.text);
    });
  }

  protected filesOf(paths: readonly string[]) {
    return paths.map((named) => {
      // A bare name is taken as lying in the project's folder: "notes.md" in "Work/Site" becomes
      // "Work/Site/notes.md". A name with a slash is used as a whole path.
      const path = named.includes('/') ? named : `${this.detail().project.folder}/${named}`;
      return { path, ...projectFileFace(path) };
    });
  }

  /** The files that a sentence ends in are shown below it. */
  protected withoutLinks(sentence: string): string {
    // "Tests pass ([[a.md]], [[b.md]])" becomes "Tests pass". The pattern is tied to the end, so
    // links inside the sentence stay.
    return sentence.replace(/ \((?:\[\[[^\]]*\]\](?:, )?)+\)$/, '');
  }

  protected setOpened(text: string, open: boolean): void {
    this.opened.update((texts) => toggled(texts, text, open));
  }

  protected leave(event: Event): void {
    // Enter during composition confirms a character of an input method and must not end the
    // writing.
    if ((event as KeyboardEvent).isComposing) return;
    // Without this, Enter would put a line break into the textarea. The blur that follows is what
    // saves, through `reword`.
    event.preventDefault();
    (event.target as HTMLElement).blur();
  }

  protected tick(item: DoneItem, box: HTMLInputElement): void {
    const kind = box.checked ? 'tick' : 'untick';
    // The second callback sets the box back to what the list says, since the browser has already
    // flipped it. An item that is no longer in the list counts as not done.
    this.#send(
      () => ({ kind, text: this.#nameOf(item) }),
      () => (box.checked = this.detail().items.some(({ text, status }) => text === item.text && status === 'done')),
    );
  }

  protected reword(item: DoneItem, area: HTMLTextAreaElement): void {
    // Emptying a field does not remove its item: the old words return. Text that differs only in
    // outer blanks is reset as well.
    if (!this.#reword(item, area.value)) area.value = item.text;
  }

  protected async remove(item: DoneItem): Promise<void> {
    const isWanted = await this.#confirm.ask({
      title: `Remove "${item.text}"?`,
      body: 'The coordinator stops working toward it.',
      confirmLabel: 'Remove',
    });
    // The name is looked up after the question was answered, as the item may have been reworded
    // while the dialog was open.
    if (isWanted) this.#send(() => ({ kind: 'remove', text: this.#nameOf(item) }));
  }

  /** The field is free for the next item at once; what is refused comes back to it. */
  protected add(entry: HTMLInputElement, event: KeyboardEvent): void {
    const text = entry.value.trim();
    if (!text || event.isComposing) return;
    entry.value = '';
    // If "Ship" is refused while "Test" is already being typed, the field reads "Ship Test".
    // Filtering out the empty part avoids a stray space.
    this.#send(
      () => ({ kind: 'add', text }),
      () => (entry.value = [text, entry.value].filter(Boolean).join(' ')),
    );
  }

  /** Answers whether there is anything new in it. */
  #reword(item: DoneItem, typed: string): boolean {
    // Cleared first, whatever follows, so the held row goes and the cleanup on destroy finds
    // nothing to send.
    this.written.set(null);
    const newText = typed.trim();
    if (!newText || newText === item.text) return false;
    const change = (): DoneItemOp => {
      // An item that vanished without being reworded here was changed by somebody else, so the
      // typed words are added as a new item instead of being lost.
      const isGone = !this.#has(item.text) && !this.#reworded.has(item.text);
      if (isGone) return { kind: 'add', text: newText };
      // The present name has to be read before the new one is stored. After A became B here,
      // typing C must send an edit from B to C; in the other order it would be C to C.
      const text = this.#nameOf(item);
      this.#reworded.set(item.text, newText);
      return { kind: 'edit', text, newText };
    };
    this.#send(change, () => this.#reworded.delete(item.text));
    return true;
  }

  #has(text: string): boolean {
    return this.detail().items.some((item) => item.text === text);
  }

  /** Somebody may reword an item and tick it before the list was read again. */
  #nameOf({ text }: DoneItem): string {
    const newText = this.#reworded.get(text);
    // After A was reworded to B, A means B while only one of them is in the list. If both are
    // there, A is an item of its own again and keeps its name.
    return newText === undefined || (this.#has(text) && this.#has(newText)) ? text : newText;
  }

  #send(change: () => DoneItemOp, undo?: () => unknown): void {
    const { id } = this.detail().project;
    // `change` is called inside the run and not before it, so names are resolved when the request
    // is made. The project id, in contrast, is fixed at the call.
    void this.#runner.run(() => this.#changes.projectItems(id, change()), undo);
  }
}
