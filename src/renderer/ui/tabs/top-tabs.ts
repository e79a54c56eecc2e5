/*
 * Draws the strip from the owner's list and turns clicks, keys, menu choices and drags into
 * outputs; it changes neither the list nor the selection itself. A drag starts in onDragStart,
 * each dragover turns the pointer's position into a slot and shows a mark there, and the drop
 * works out the slot afresh and emits a move. The rules about pinned tabs come from slotFor and
 * moveBeside, so that the mark, the drop and the menu agree on them. The field for the dragged tab
 * and the mark's slot are the only state kept here, and endDrag clears both.
 */
import { booleanAttribute, Component, computed, ElementRef, inject, input, output, signal } from '@angular/core';
import { Badge } from '../status/badge.ts';
import { Icon } from '../icons/icon.ts';
import { MENU } from '../overlays/menu.ts';
import { leavesElement } from '../behaviour/outside-files.ts';
import { placeAfter } from '../behaviour/roving.ts';
import { moveBeside, slotFor, type TabMove, type TopTab } from './tab-order.ts';
import { Tooltip } from '../overlays/tooltip.ts';

/**
 * Types of the strip's own, by which a drop tells a tab from dragged text or files, for which
 * getData returns an empty string.
 */
const VALUE_TYPE = 'application/x-corvelane-top-tab-value';
const SCOPE_TYPE = 'application/x-corvelane-top-tab-scope';

/** The strip of tabs on top of a content area. It shows its owner's tabs and reports what the person wants of them. */
@Component({
  selector: 'cvl-top-tabs',
  imports: [Badge, Icon, MENU, Tooltip],
  host: { class: 'cvl-top-tabs', '[attr.data-fluid]': 'fluid() || null' },
  template: `
    <div
      role="tablist"
      [attr.aria-label]="ariaLabel()"
      (dragover)="onDragOver($event, slotAt($event))"
      (dragleave)="onDragLeave($event)"
      (drop)="onDrop($event, slotAt($event))"
    >
      @for (tab of tabs(); track tab.value) {
        @if (dropSlot() === $index) {
          <span class="cvl-drop-mark"></span>
        }
        <div
          class="cvl-top-tab"
          role="presentation"
          [attr.data-selected]="tab.value === value() || null"
          [attr.draggable]="reorderable() || null"
          [cvlContextMenu]="menu"
          [cvlContextMenuData]="{ $implicit: tab.value }"
          [cvlContextMenuDisabled]="!pinnable() && !reorderable()"
          (dragstart)="onDragStart($event, tab.value)"
          (dragover)="onDragOver($event, slotOver($event, $index), tab.value)"
          (drop)="onDrop($event, slotOver($event, $index))"
          (dragend)="endDrag()"
        >
          <button
            type="button"
            role="tab"
            [attr.aria-label]="tab.pinned ? tab.label + ', pinned' : fluid() ? tab.label : null"
            [attr.aria-selected]="tab.value === value()"
            [tabindex]="tab.value === focusable() ? 0 : -1"
            (click)="valueChange.emit(tab.value)"
            (keydown)="onKey($event, $index)"
          >
            @if (tab.icon) {
              <cvl-icon [name]="tab.icon" size="14" [style.color]="tab.iconTint" />
            }
            @if (tab.iconText) {
              <span class="cvl-icon-text" aria-hidden="true">{{ tab.iconText }}</span>
            }
            <span class="cvl-label">{{ tab.label }}</span>
            @if (tab.count) {
              <span cvlBadge="soft" aria-hidden="true">{{ tab.count }}</span>
            }
          </button>
          <!-- Hidden from screen readers, as a list of tabs holds nothing else; there, Delete closes. -->
          @if (closable()) {
            <button
              aria-hidden="true"
              type="button"
              class="cvl-top-tab-close"
              tabindex="-1"
              draggable="false"
              [cvlTooltip]="(tab.pinned ? 'Unpin ' : 'Close ') + tab.label"
              (pointerdown)="$event.stopPropagation()"
              (click)="tab.pinned ? pinChange.emit({ value: tab.value, pinned: false }) : closed.emit(tab.value)"
            >
              <cvl-icon [name]="tab.pinned ? 'lucidePin' : 'lucideX'" size="12" />
            </button>
          }
        </div>
      }
      @if (dropSlot() === tabs().length) {
        <span class="cvl-drop-mark"></span>
      }
    </div>

    <ng-template #menu let-value>
      @if (tabOf(value); as tab) {
        <div cvlMenu>
          @if (pinnable()) {
            @let pinning = tab.pinned ? 'Unpin' : 'Pin';
            <button
              cvlMenuItem
              [attr.aria-label]="pinning + ' ' + tab.label"
              (chosen)="pinChange.emit({ value: tab.value, pinned: !tab.pinned })"
            >
              {{ pinning }} tab
            </button>
          }
          @if (pinnable() && reorderable()) {
            <hr />
          }
          @if (reorderable()) {
            @for (side of sides; track side) {
              @let move = moveOf(tab, side);
              <button
                cvlMenuItem
                [attr.aria-label]="'Move ' + tab.label + ' ' + side"
                [disabled]="!move"
                (chosen)="moved.emit(move!)"
              >
                Move {{ side }}
              </button>
            }
          }
        </div>
      }
    </ng-template>
  `,
})
export class TopTabsComponent {
  readonly tabs = input.required<readonly TopTab[]>();
  readonly value = input.required<string | null>();
  readonly ariaLabel = input.required<string>();
  readonly fluid = input(false, { transform: booleanAttribute });
  readonly closable = input(false, { transform: booleanAttribute });
  readonly reorderable = input(false, { transform: booleanAttribute });
  readonly pinnable = input(false, { transform: booleanAttribute });
  /**
   * A drop counts only if the drag carries this same scope. Strips that may hold equal values need
   * different scopes, or a tab dragged from one would move its namesake in the other.
   */
  readonly dragScope = input('');

  readonly valueChange = output<string>();
  /**
   * Comes from unpinned tabs only. On a pinned one the small button asks to unpin, and Delete does
   * nothing.
   */
  readonly closed = output<string>();
  readonly pinChange = output<{ value: string; pinned: boolean }>();
  /**
   * The move may leave the order as it is: C dropped right behind itself is reported as C before
   * D, where it already stands.
   */
  readonly moved = output<TabMove>();

  protected readonly sides = ['left', 'right'] as const;
  /**
   * A gap between tabs, from 0 to the number of tabs, counted with the dragged tab still in its
   * place. Null shows no mark.
   */
  protected readonly dropSlot = signal<number | null>(null);
  protected readonly focusable = computed(() => this.value() ?? this.tabs()[0]?.value);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /**
   * Needed beside the drag's own data, which the browser does not let a page read during dragover.
   * It is set only in the strip where the drag began, so only that strip shows a mark.
   */
  #dragged: { scope: string; value: string } | null = null;

  protected tabOf(value: string): TopTab | undefined {
    return this.tabs().find((tab) => tab.value === value);
  }

  /**
   * Null where the neighbour is missing or is pinned differently. The menu item is then disabled,
   * which is why the template may emit the move as not null.
   */
  protected moveOf(tab: TopTab, side: 'left' | 'right'): TabMove | null {
    return moveBeside(this.tabs(), tab.value, side);
  }

  protected onKey(event: KeyboardEvent, place: number): void {
    const tab = this.tabs()[place]!;
    if (event.key === 'Delete' || event.key === 'Backspace') {
      // Leaves the key to the browser, as nothing here can be closed.
      if (!this.closable()) return;
      event.preventDefault();
      // For a pinned tab the key is still taken, but nothing is emitted.
      if (!tab.pinned) this.closed.emit(tab.value);
      return;
    }
    const next = placeAfter(event.key, place, this.tabs().length);
    if (next === undefined) return;
    event.preventDefault();
    this.valueChange.emit(this.tabs()[next]!.value);
    // The tab buttons stand in the order of tabs(), so the same index finds the element. The close
    // buttons lack the role and do not shift the count.
    this.#host.querySelectorAll<HTMLElement>('[role=tab]')[next]?.focus();
  }

  protected onDragStart(event: DragEvent, value: string): void {
    const scope = this.dragScope();
    this.#dragged = { scope, value };
    // Has to allow the dropEffect that onDragOver sets; if the two did not match, the browser
    // would refuse the drop.
    event.dataTransfer!.effectAllowed = 'move';
    event.dataTransfer!.setData(VALUE_TYPE, value);
    event.dataTransfer!.setData(SCOPE_TYPE, scope);
  }

  protected slotOver(event: DragEvent, place: number): number {
    // The tab that the handler sits on, even while the pointer is over the icon or label inside
    // it, which would be the target.
    const { left, width } = (event.currentTarget as HTMLElement).getBoundingClientRect();
    // For the tab at place 2, from 200 to 300 pixels, a pointer at 240 gives slot 2 and one at 250
    // gives slot 3.
    return event.clientX < left + width / 2 ? place : place + 1;
  }

  /**
   * Serves the parts of the strip that no tab covers. With middles at 50, 150 and 250, a pointer
   * at 160 gives slot 2, and one at 300 gives 3, the end.
   */
  protected slotAt(event: DragEvent): number {
    const middles = [...this.#host.querySelectorAll('.cvl-top-tab')].map((tab) => {
      const { left, width } = tab.getBoundingClientRect();
      return left + width / 2;
    });
    const place = middles.findIndex((middle) => middle > event.clientX);
    return place < 0 ? middles.length : place;
  }

  protected onDragOver(event: DragEvent, slot: number, over?: string): void {
    if (!this.reorderable()) return;
    // The browser allows a drop only where dragover is cancelled, so a strip that is not
    // reorderable returns before this.
    event.preventDefault();
    // A tab's handler runs before the one of the row around it. If the event went on, the row
    // would set the slot again without knowing which tab is under the pointer, and a mark could
    // show over the dragged tab itself.
    event.stopPropagation();
    event.dataTransfer!.dropEffect = 'move';
    const dragged = this.#dragged;
    const shows = dragged && dragged.scope === this.dragScope() && dragged.value !== over;
    // The mark stands where the tab would land, not under the pointer: with two pinned tabs, an
    // unpinned one held over slot 0 shows it at 2.
    this.dropSlot.set(shows ? slotFor(this.tabs(), dragged.value, slot) : null);
  }

  protected onDragLeave(event: DragEvent): void {
    // dragleave also fires on the way from one child to another, and clearing the mark then would
    // make it flicker.
    if (leavesElement(event)) this.dropSlot.set(null);
  }

  protected onDrop(event: DragEvent, raw: number): void {
    if (!this.reorderable()) return;
    event.preventDefault();
    event.stopPropagation();
    // Both values must be read before endDrag empties the field that they fall back on.
    const value = event.dataTransfer!.getData(VALUE_TYPE) || this.#dragged?.value;
    const scope = event.dataTransfer!.getData(SCOPE_TYPE) || this.#dragged?.scope;
    this.endDrag();
    if (value === undefined || scope !== this.dragScope()) return;
    const slot = slotFor(this.tabs(), value, raw);
    // The slot counts the dragged tab as still in place, so the tab now at that index is the one
    // to stand before. In A, B, C, D, dropping D at slot 2 gives before C; the slot after the last
    // tab has no entry and gives null, the end.
    if (slot !== null) this.moved.emit({ value, before: this.tabs()[slot]?.value ?? null });
  }

  /**
   * Runs on dragend as well as on drop, so a cancelled drag leaves no mark behind.
   */
  protected endDrag(): void {
    this.#dragged = null;
    this.dropSlot.set(null);
  }
}
