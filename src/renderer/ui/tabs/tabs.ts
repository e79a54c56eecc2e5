/*
 * Ties a row of tab buttons to the panels they reveal. The owner passes in the selected value; a
 * click or a key only emits the wanted name, and the selection moves once the owner passes it
 * back. Tabs and panels reach their set by injection and are paired by equal names, from which
 * both element ids are built.
 */
import {
  booleanAttribute,
  computed,
  contentChildren,
  Directive,
  ElementRef,
  inject,
  input,
  output,
} from '@angular/core';
import { placeAfter } from '../behaviour/roving.ts';

/**
 * Gives each set its own id prefix, so that equal tab names in two sets do not yield the same
 * element id.
 */
let sets = 0;

/** A few views of one place. The owner keeps the value; a panel shows while its tab is the selected one. */
@Directive({ selector: '[cvlTabs]' })
export class Tabs {
  readonly value = input.required<string | null>();
  readonly valueChange = output<string>();
  readonly id = `cvl-tabs-${++sets}`;
  // A panel may hold tabs of its own.
  readonly tabs = computed(() => this.allTabs().filter((tab) => tab.tabs === this));
  readonly panels = computed(() => this.allPanels().filter((panel) => panel.tabs === this));
  /** The one tab that the Tab key reaches. */
  readonly focusable = computed(() => {
    // A null or unknown value falls back to the first name: with tabs a and b, the value x gives
    // a.
    const names = this.tabs().map((tab) => tab.name());
    const value = this.value();
    return value !== null && names.includes(value) ? value : names[0];
  });
  /**
   * The computed fields above may name this one, as they first run when read.
   */
  private readonly allTabs = contentChildren<Tab>(Tab, { descendants: true });
  private readonly allPanels = contentChildren<TabPanel>(TabPanel, { descendants: true });
}

/** The row of tabs: "track" is one of a few inside a form or a dialog. */
@Directive({
  selector: '[cvlTabList]',
  host: { role: 'tablist', class: 'cvl-tabs', '[attr.data-variant]': 'variant()', '(keydown)': 'onKey($event)' },
})
export class TabList {
  readonly variant = input<'plain' | 'track' | 'small'>('plain');
  readonly #tabs = inject(Tabs);

  protected onKey(event: KeyboardEvent): void {
    // Disabled tabs go before the places are counted, so keys step over them: with b disabled in
    // a, b, c, the place after a is c.
    const tabs = this.#tabs.tabs().filter((tab) => !tab.disabled());
    const at = tabs.findIndex((tab) => tab.host === event.target);
    // Index -1 holds no tab, so a key without a place ends at the same return as a target that is
    // no tab.
    const next = at < 0 ? undefined : tabs[placeAfter(event.key, at, tabs.length) ?? -1];
    if (!next) return;
    event.preventDefault();
    next.host.focus();
    this.#tabs.valueChange.emit(next.name());
  }
}

@Directive({
  selector: 'button[cvlTab]',
  host: {
    role: 'tab',
    type: 'button',
    class: 'cvl-tab',
    '[id]': 'tabs.id + "-tab-" + name()',
    '[attr.aria-selected]': 'selected()',
    '[attr.aria-controls]': 'hasPanel() ? tabs.id + "-panel-" + name() : null',
    '[attr.tabindex]': 'tabs.focusable() === name() ? 0 : -1',
    '[disabled]': 'disabled()',
    '(click)': 'tabs.valueChange.emit(name())',
  },
})
export class Tab {
  readonly name = input('', { alias: 'cvlTab' });
  readonly disabled = input(false, { transform: booleanAttribute });
  readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  readonly tabs = inject(Tabs);
  protected readonly selected = computed(() => this.tabs.value() === this.name());
  /**
   * Without a panel of this name, aria-controls is left off and points at no missing element.
   */
  protected readonly hasPanel = computed(() => this.tabs.panels().some((panel) => panel.name() === this.name()));
}

@Directive({
  selector: '[cvlTabPanel]',
  host: {
    role: 'tabpanel',
    '[id]': 'tabs.id + "-panel-" + name()',
    '[attr.aria-labelledby]': 'tabs.id + "-tab-" + name()',
    '[hidden]': 'tabs.value() !== name()',
  },
})
export class TabPanel {
  readonly name = input('', { alias: 'cvlTabPanel' });
  readonly tabs = inject(Tabs);
}

/**
 * Tab, TabList and TabPanel inject Tabs, so none can be created without a cvlTabs element around
 * it.
 */
export const TABS = [Tabs, TabList, Tab, TabPanel] as const;
