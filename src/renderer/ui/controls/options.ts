/*
 * Draws a list of options in an overlay tied to a control and keeps track of which one is active.
 * `show` starts at the chosen option, `move` walks by key, and both `pickActive` and a click end
 * in `pick`, which closes the list and emits. The value is only read here: the owner has to write
 * it when `picked` fires. Keys, pointer and row ids share `active`, an index into the flat
 * `options` that ignores groups.
 */
import { CdkConnectedOverlay, type CdkOverlayOrigin } from '@angular/cdk/overlay';
import { NgTemplateOutlet } from '@angular/common';
import {
  afterRenderEffect,
  Component,
  computed,
  type ElementRef,
  input,
  model,
  output,
  type TemplateRef,
  viewChild,
} from '@angular/core';
import { Icon } from '../icons/icon.ts';
import { belowOrAbove } from '../overlays/position.ts';
import { DOWN, placeAfter } from '../behaviour/roving.ts';

export interface Option<T = string> {
  /**
   * Compared by `===` and used to track the rows, so it should be unique; an object matches only
   * if it is the same one.
   */
  value: T;
  label: string;
  /** Quieter text after the label. */
  detail?: string;
  icon?: string;
  /** Options that follow each other with the same group stand under its name. */
  group?: string;
  /**
   * Keys step over it and a pick ignores it, though the pointer can still make it active.
   */
  disabled?: boolean;
}

/**
 * In pixels. A wider control lifts the limit: beside one of 300 the list may grow to 384, beside
 * one of 500 to 500.
 */
const WIDEST = 384;
let lists = 0;

/**
 * The list that a select or a combobox opens. The focus stays in the control, which hands over its keys
 * and names the active option by `aria-activedescendant`.
 */
@Component({
  selector: 'cvl-options',
  imports: [CdkConnectedOverlay, Icon, NgTemplateOutlet],
  template: `
    <ng-template
      cdkConnectedOverlay
      [cdkConnectedOverlayOrigin]="origin()"
      [cdkConnectedOverlayOpen]="open()"
      [cdkConnectedOverlayPositions]="positions"
      [cdkConnectedOverlayMinWidth]="width()"
      [cdkConnectedOverlayViewportMargin]="8"
      (detach)="open.set(false)"
      (overlayOutsideClick)="leave($event)"
    >
      <div
        #list
        class="cvl-menu cvl-options cvl-opens"
        role="listbox"
        [id]="id"
        [attr.aria-label]="label()"
        [style.max-width.px]="most()"
      >
        @for (group of groups(); track $index) {
          <div [attr.role]="group.name ? 'group' : 'presentation'" [attr.aria-label]="group.name">
            @if (group.name) {
              <span class="cvl-section" aria-hidden="true">{{ group.name }}</span>
            }
            @for (option of group.options; track option.value) {
              @let place = group.from + $index;
              <div
                class="cvl-menu-item"
                role="option"
                [id]="id + '-' + place"
                [attr.aria-selected]="option.value === value()"
                [attr.aria-disabled]="option.disabled || null"
                [attr.data-active]="place === active() || null"
                (pointermove)="active.set(place)"
                (pointerdown)="$event.preventDefault()"
                (click)="pick(option)"
              >
                @if (template(); as template) {
                  <ng-container [ngTemplateOutlet]="template" [ngTemplateOutletContext]="{ $implicit: option }" />
                } @else {
                  @if (option.icon) {
                    <cvl-icon [name]="option.icon" size="14" />
                  }
                  <span class="cvl-label">{{ option.label }}</span>
                  @if (option.detail) {
                    <span class="cvl-meta">{{ option.detail }}</span>
                  }
                }
                <cvl-icon class="cvl-tick" name="lucideCheck" size="14" />
              </div>
            }
          </div>
        } @empty {
          <p class="cvl-options-empty">{{ emptyText() }}</p>
        }
      </div>
    </ng-template>
  `,
})
export class Options<T> {
  readonly origin = input.required<CdkOverlayOrigin | HTMLElement>();
  readonly options = input.required<readonly Option<T>[]>();
  readonly value = input<T | null>();
  readonly label = input<string>();
  readonly emptyText = input('');
  readonly template = input<TemplateRef<{ $implicit: Option<T> }>>();
  readonly open = model(false);
  readonly active = model(-1);
  readonly picked = output<Option<T>>();

  /**
   * The counter keeps row ids apart between lists: the second row of the third list is
   * `cvl-options-3-1`.
   */
  readonly id = `cvl-options-${++lists}`;
  /**
   * Null while closed, because the rows are drawn only while the list is open and the control
   * would name an element that is not there.
   */
  readonly activeId = computed(() => (this.open() && this.active() >= 0 ? `${this.id}-${this.active()}` : null));
  protected readonly positions = [...belowOrAbove('start'), ...belowOrAbove('end')];
  /**
   * `offsetWidth` is not a signal, so reading `open` is what makes the control be measured again
   * at each opening.
   */
  protected readonly width = computed(() => (this.open() ? (this.origin() as HTMLElement).offsetWidth : 0));
  /** One long text does not make the list cover what is beside the control. */
  protected readonly most = computed(() => Math.max(this.width(), WIDEST));
  /**
   * Only neighbours join. Groups a, a, b, a give three sections that start at 0, 2 and 3, with "a"
   * named twice. The template adds `from` to the place within the section to get back the index in
   * `options`.
   */
  protected readonly groups = computed(() => {
    const groups: { name: string | undefined; from: number; options: Option<T>[] }[] = [];
    for (const [place, option] of this.options().entries()) {
      const last = groups.at(-1);
      if (last && last.name === option.group) last.options.push(option);
      else groups.push({ name: option.group, from: place, options: [option] });
    }
    return groups;
  });
  private readonly list = viewChild<ElementRef<HTMLElement>>('list');

  constructor() {
    // Runs after rendering, since the row must exist before it can be scrolled to; reading `list`
    // runs it again once the overlay is drawn. "nearest" leaves a row that is in view where it is.
    afterRenderEffect(() => {
      const id = this.activeId();
      if (id) this.list()?.nativeElement.querySelector(`#${id}`)?.scrollIntoView({ block: 'nearest' });
    });
  }

  show(): void {
    // A select calls this for each typed letter; without the check the active option would jump
    // back to the chosen one.
    if (this.open()) return;
    const chosen = this.options().findIndex((option) => option.value === this.value());
    this.active.set(chosen);
    this.open.set(true);
  }

  /** Moves the active option; answers whether the key was one that does. */
  move(key: string): boolean {
    const options = this.options();
    let place = placeAfter(key, this.active(), options.length, DOWN);
    if (place === undefined) return false;
    // The way to go on from a disabled option: End starts at the bottom and has to search upwards,
    // Home downwards.
    const on = key === 'ArrowUp' || key === 'End' ? 'ArrowUp' : 'ArrowDown';
    // With places 2 and 3 of four disabled, End goes from 3 over 2 to 1. The count ends the search
    // when every option is disabled.
    for (let tried = 0; options[place]?.disabled && tried < options.length; tried++) {
      place = placeAfter(on, place, options.length, DOWN)!;
    }
    this.active.set(place);
    return true;
  }

  /** Takes the active option; answers whether there was one. */
  pickActive(): boolean {
    // With nothing active the index is -1, which finds no option. A disabled one still answers
    // true, so its key counts as used although nothing is picked.
    const option = this.open() ? this.options()[this.active()] : undefined;
    if (option) this.pick(option);
    return Boolean(option);
  }

  /** Answers whether it was open. The overlay hears Escape too, but only once it is drawn. */
  close(): boolean {
    const wasOpen = this.open();
    this.open.set(false);
    return wasOpen;
  }

  protected pick(option: Option<T>): void {
    if (option.disabled) return;
    // Closed before the event, so a listener already finds `open` false.
    this.open.set(false);
    this.picked.emit(option);
  }

  protected leave(event: MouseEvent): void {
    // A click on the control is left to the control: a select toggles on it and would open again
    // what was closed here.
    if (!(this.origin() as HTMLElement).contains(event.target as Node)) this.open.set(false);
  }
}
