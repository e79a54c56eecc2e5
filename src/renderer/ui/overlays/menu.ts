import {
  CDK_MENU,
  CdkContextMenuTrigger,
  CdkMenu,
  CdkMenuGroup,
  CdkMenuItem,
  CdkMenuItemCheckbox,
  CdkMenuItemRadio,
  CdkMenuTrigger,
  CdkTargetMenuAim,
} from '@angular/cdk/menu';
import { booleanAttribute, Component, Directive, ElementRef, inject, input, type OnInit } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Icon } from '../icons/icon.ts';
import { type Align, belowOrAbove, besideOrBack } from './position.ts';

/** Opens a menu: on a button the menu itself, on an item of a menu its submenu. */
@Directive({
  selector: '[cvlMenuTrigger]',
  exportAs: 'cvlMenuTrigger',
  hostDirectives: [
    {
      directive: CdkMenuTrigger,
      inputs: ['cdkMenuTriggerFor: cvlMenuTrigger', 'cdkMenuTriggerData: cvlMenuData'],
      outputs: ['cdkMenuOpened: cvlMenuOpened', 'cdkMenuClosed: cvlMenuClosed'],
    },
  ],
})
export class MenuTrigger implements OnInit {
  readonly align = input<Align>('start', { alias: 'cvlMenuAlign' });
  readonly #trigger = inject(CdkMenuTrigger);
  readonly #parent = inject(CDK_MENU, { optional: true });

  ngOnInit(): void {
    this.#trigger.menuPosition = this.#parent ? besideOrBack : belowOrAbove(this.align());
  }

  open(): void {
    this.#trigger.open();
  }

  close(): void {
    this.#trigger.close();
  }
}

/** Opens a menu at the pointer on a right click, or at the focused element on the menu key. */
@Directive({
  selector: '[cvlContextMenu]',
  exportAs: 'cvlContextMenu',
  hostDirectives: [
    {
      directive: CdkContextMenuTrigger,
      inputs: [
        'cdkContextMenuTriggerFor: cvlContextMenu',
        'cdkContextMenuTriggerData: cvlContextMenuData',
        'cdkContextMenuDisabled: cvlContextMenuDisabled',
      ],
      outputs: ['cdkContextMenuOpened: cvlContextMenuOpened', 'cdkContextMenuClosed: cvlContextMenuClosed'],
    },
  ],
})
export class ContextMenu {
  #before: Element | null = null;

  constructor() {
    const trigger = inject(CdkContextMenuTrigger);
    trigger.opened.pipe(takeUntilDestroyed()).subscribe(() => (this.#before = document.activeElement));
    // Where no item has moved the focus elsewhere, it returns to where it was.
    trigger.closed.pipe(takeUntilDestroyed()).subscribe(() =>
      queueMicrotask(() => {
        if (document.activeElement === document.body && this.#before instanceof HTMLElement) this.#before.focus();
      }),
    );
  }
}

/** The menu, in the `ng-template` that a trigger opens. Its parts are divided by `<hr>`. */
@Directive({
  selector: '[cvlMenu]',
  host: { class: 'cvl-menu cvl-opens' },
  hostDirectives: [{ directive: CdkMenu, outputs: ['closed'] }, CdkTargetMenuAim],
})
export class Menu {}

/** Items that belong together, such as the radio items of one choice. */
@Component({
  selector: '[cvlMenuGroup]',
  hostDirectives: [CdkMenuGroup],
  host: { '[attr.aria-label]': 'label()' },
  template: `@if (!quiet()) {
      <span class="cvl-section" aria-hidden="true">{{ label() }}</span>}<ng-content />`,
})
export class MenuGroup {
  readonly label = input.required<string>({ alias: 'cvlMenuGroup' });
  /** Names the group for assistive technology alone. */
  readonly quiet = input(false, { transform: booleanAttribute });
}

const itemTemplate = `
  @if (icon()) {<cvl-icon [name]="icon()" size="14" />}
  <span class="cvl-label"><ng-content /></span>
  @if (keys(); as keys) {<kbd class="cvl-key" aria-hidden="true">{{ keys }}</kbd>}`;

@Directive({ host: { '(pointermove)': 'point()' } })
abstract class ItemLook {
  readonly icon = input<string>();
  readonly keys = input<string | null>();
  readonly #menu = inject(CDK_MENU);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly item = inject(CdkMenuItem);

  /** The pointer and the keys mark one and the same item, so that the arrows go on from where the pointer is. */
  protected point(): void {
    if (document.activeElement !== this.#host) (this.#menu as CdkMenu).setActiveMenuItem(this.item);
  }
}

@Component({
  selector: 'button[cvlMenuItem]',
  imports: [Icon],
  hostDirectives: [
    { directive: CdkMenuItem, inputs: ['cdkMenuItemDisabled: disabled'], outputs: ['cdkMenuItemTriggered: chosen'] },
  ],
  host: { class: 'cvl-menu-item', '[attr.disabled]': 'null', '[attr.data-variant]': 'variant()' },
  template: `${itemTemplate}@if (item.hasMenu) {<cvl-icon name="lucideChevronRight" size="12" />
    }`,
})
export class MenuItem extends ItemLook {
  readonly variant = input<'default' | 'destructive'>('default');
}

/** An item that switches something on and off. */
@Component({
  selector: 'button[cvlMenuCheckbox]',
  imports: [Icon],
  hostDirectives: [
    {
      directive: CdkMenuItemCheckbox,
      inputs: ['cdkMenuItemDisabled: disabled', 'cdkMenuItemChecked: checked'],
      outputs: ['cdkMenuItemTriggered: chosen'],
    },
  ],
  host: { class: 'cvl-menu-item', '[attr.disabled]': 'null' },
  template: `<cvl-icon class="cvl-tick" name="lucideCheck" size="14" />${itemTemplate}`,
})
export class MenuCheckbox extends ItemLook {
  /** Leaves the menu open, for a list in which a person sets several. */
  readonly staysOpen = input(false, { transform: booleanAttribute });

  constructor() {
    super();
    const item = this.item;
    const trigger = item.trigger.bind(item);
    item.trigger = (options) => trigger(this.staysOpen() ? { keepOpen: true } : options);
  }
}

/** One of the choices of a group. */
@Component({
  selector: 'button[cvlMenuRadio]',
  imports: [Icon],
  hostDirectives: [
    {
      directive: CdkMenuItemRadio,
      inputs: ['cdkMenuItemDisabled: disabled', 'cdkMenuItemChecked: checked'],
      outputs: ['cdkMenuItemTriggered: chosen'],
    },
  ],
  host: { class: 'cvl-menu-item', '[attr.disabled]': 'null' },
  template: `<cvl-icon class="cvl-tick" name="lucideCheck" size="14" />${itemTemplate}`,
})
export class MenuRadio extends ItemLook {}

export const MENU = [MenuTrigger, ContextMenu, Menu, MenuGroup, MenuItem, MenuCheckbox, MenuRadio] as const;
