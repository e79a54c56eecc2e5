import {
  BrnCommand,
  BrnCommandEmpty,
  BrnCommandGroup,
  BrnCommandInput,
  BrnCommandItem,
  BrnCommandList,
} from '@spartan-ng/brain/command';
import {
  afterRenderEffect,
  ApplicationRef,
  Component,
  Directive,
  ElementRef,
  inject,
  input,
  signal,
  untracked,
} from '@angular/core';

const MOVES = new Set(['ArrowDown', 'ArrowUp', 'Home', 'End', 'PageDown', 'PageUp']);

/**
 * Things to find and run by keyboard, the focus staying in the input. By itself it shows the items whose value
 * holds the typed text; `cvlCommandRank` leaves the choice and the order to the owner.
 */
@Directive({
  selector: '[cvlCommand]',
  hostDirectives: [
    { directive: BrnCommand, inputs: ['search', 'filter'], outputs: ['searchChange', 'valueChange: activeChange'] },
  ],
  host: { class: 'cvl-command' },
})
export class Command {
  constructor() {
    // Keys can come faster than the list is drawn, and must act on the list for what was typed before them.
    const app = inject(ApplicationRef);
    const catchUp = ({ key }: KeyboardEvent): void => {
      if (key === 'Enter' || MOVES.has(key)) app.tick();
    };
    inject<ElementRef<HTMLElement>>(ElementRef).nativeElement.addEventListener('keydown', catchUp, { capture: true });
  }
}

@Directive({
  selector: 'input[cvlCommandInput]',
  hostDirectives: [BrnCommandInput],
  // The key chooses an item. Whatever has the focus afterwards must not be pressed by it as well.
  host: { class: 'cvl-command-input', '(keydown.enter)': '$event.preventDefault()' },
})
export class CommandInput {}

@Directive({
  selector: '[cvlCommandList]',
  hostDirectives: [{ directive: BrnCommandList, inputs: ['aria-label'] }],
  host: { class: 'cvl-command-list cvl-scroll' },
})
export class CommandList {}

@Component({
  selector: '[cvlCommandGroup]',
  hostDirectives: [BrnCommandGroup],
  host: { '[attr.aria-label]': 'label()' },
  template: `<span class="cvl-section" aria-hidden="true">{{ label() }}</span><ng-content />`,
})
export class CommandGroup {
  readonly label = input.required<string>({ alias: 'cvlCommandGroup' });
}

@Directive({
  selector: 'button[cvlCommandItem]',
  hostDirectives: [{ directive: BrnCommandItem, inputs: ['value', 'disabled'], outputs: ['selected: chosen'] }],
  host: { class: 'cvl-menu-item' },
})
export class CommandItem {}

/** What the list says when nothing fits: `<p *cvlCommandEmpty>…</p>`. */
@Directive({ selector: '[cvlCommandEmpty]', hostDirectives: [BrnCommandEmpty] })
export class CommandEmpty {}

/** For a list whose owner computes the rows: each time they change, the first one, if any, becomes the active one. */
@Directive({ selector: '[cvlCommandRank]', exportAs: 'cvlCommandRank' })
export class CommandRank {
  readonly rows = input.required<readonly unknown[]>({ alias: 'cvlCommandRank' });
  /** The filter that keeps every row. */
  readonly keepAll = (): boolean => true;

  constructor() {
    const command = inject(BrnCommand, { self: true });
    afterRenderEffect(() => {
      const isEmpty = this.rows().length === 0;
      untracked(() => (isEmpty ? command.keyManager.setActiveItem(-1) : command.keyManager.setFirstItemActive()));
    });
  }
}

/**
 * Marks a list while it is driven by keys, until the pointer moves again: rows that come or scroll past below a resting
 * pointer must not become the active one.
 */
@Directive({
  selector: '[cvlKeyboardNav]',
  host: {
    '[class.cvl-kbd-nav]': 'byKeyboard()',
    '(keydown)': 'onKey($event)',
    '(document:mousemove)': 'onMove($event)',
  },
})
export class KeyboardNav {
  protected readonly byKeyboard = signal(false);
  #isResting = true;

  constructor() {
    const enter = (event: Event): void => {
      if (this.#isResting && event.isTrusted) event.stopPropagation();
    };
    inject<ElementRef<HTMLElement>>(ElementRef).nativeElement.addEventListener('mouseenter', enter, { capture: true });
  }

  protected onKey(event: KeyboardEvent): void {
    this.#isResting = true;
    if (MOVES.has(event.key)) this.byKeyboard.set(true);
  }

  protected onMove({ target }: MouseEvent): void {
    this.byKeyboard.set(false);
    if (!this.#isResting) return;
    this.#isResting = false;
    // The row that it moves on from was entered before it moved.
    if (target instanceof Element) target.closest('[role=option]')?.dispatchEvent(new MouseEvent('mouseenter'));
  }
}

export const COMMAND = [
  Command,
  CommandInput,
  CommandList,
  CommandGroup,
  CommandItem,
  CommandEmpty,
  CommandRank,
  KeyboardNav,
] as const;
