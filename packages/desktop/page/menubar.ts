/*
 * Shows nested menus in a popover and hands the target of the chosen item to a callback. The open
 * menus form the stack #levels, whose index is their depth: empty means closed, and the last level
 * is the one the keys act on. Pointer and keyboard meet in #point, which moves the choice and
 * closes deeper levels, and in #choose, which opens a submenu or runs an item. Nothing opens
 * before draw has put the host into the document. Item states are kept apart from the menus and
 * read when a row is built, a chord looked up or an item chosen.
 */
import type { ItemState, Menu, MenuEntry } from '../src/window/menubar.ts';
import { icon, make } from './elements.ts';
import { isMac } from './keys.ts';
import { acceleratorKeys } from './menu-keys.ts';
import { MENU_STYLE } from './menu-style.ts';

type States = Readonly<Record<string, ItemState>>;
type Choice = Exclude<MenuEntry, { kind: 'line' }>;

interface Row {
  element: HTMLElement;
  choice: Choice;
}

/**
 * One open menu. Separators are not among the rows, so the arrow keys can step through the indexes
 * without skipping any.
 */
interface Level {
  panel: HTMLElement;
  rows: Row[];
  current: Row | undefined;
}

const ICONS = { menu: 'M4 5h16M4 12h16M4 19h16', tick: 'M20 6 9 17l-5-5', more: 'm9 18 6-6-6-6' };
/** So that the pointer may cross other rows on its way into an open menu. */
const CROSSING_MS = 120;

/**
 * The application menu: a button in the page's header whose menus open over everything. The keyboard focus stays where
 * it is, because most items act on what has it.
 */
export class PageMenu {
  readonly #run: (target: string) => void;
  readonly #host = make('div');
  readonly #opener = make('button', { className: 'opener', type: 'button', title: 'Application menu' });
  /**
   * A manual popover is not closed by the browser, so the presses, keys and blur handled in this
   * class have to do it.
   */
  readonly #layer = make('div', { className: 'layer', popover: 'manual' });
  /**
   * The focus does not move onto the rows, so a screen reader learns the current one from this
   * live region.
   */
  readonly #spoken = make('div', { role: 'status' });
  /**
   * A target without an entry counts as enabled and not ticked.
   */
  readonly #states = new Map<string, ItemState>();
  readonly #chords = new Map<string, string>();
  /**
   * Receives the choice from the menu that is open now: #run for the application menu, or the
   * callback given to openAt.
   */
  #chosen: (target: string) => void = () => {};
  #menus: readonly Menu[] = [];
  #levels: Level[] = [];
  #pointing: ReturnType<typeof setTimeout> | undefined;
  /**
   * Set while the menu is open if a frame had the focus, so that close can give it back.
   */
  #focused: HTMLElement | undefined;

  constructor(run: (target: string) => void) {
    this.#run = run;
    const root = this.#host.attachShadow({ mode: 'closed' });
    const style = new CSSStyleSheet();
    style.replaceSync(MENU_STYLE);
    root.adoptedStyleSheets = [style];
    root.append(this.#opener, this.#layer);
    this.#opener.append(icon(ICONS.menu, 16));
    this.#opener.setAttribute('aria-label', 'Application menu');
    this.#opener.setAttribute('aria-haspopup', 'menu');
    this.#opener.addEventListener('click', () => this.toggle());
    // The layer covers the whole window, so it is the target itself just when the press lands
    // beside the panels.
    this.#layer.addEventListener('pointerdown', (event) => event.target === this.#layer && this.close());
    for (const part of [this.#opener, this.#layer]) {
      part.addEventListener('mousedown', (event) => event.preventDefault()); // would take the focus
    }
    addEventListener('keydown', (event) => this.#key(event), true);
    addEventListener('blur', () => this.close());
    // Comes after the #key listener on purpose: when Alt closes an open menu, #key stops the event
    // before openByAlt sees it, and releasing Alt does not open the menu again.
    openByAlt(() => this.toggle());
  }

  draw(menus: readonly Menu[], states: States): void {
    this.close();
    this.#menus = menus;
    this.#chords.clear();
    this.update(states);
    for (const entry of menus.flatMap((menu) => itemsOf(menu.entries))) {
      if (entry.keys) this.#chords.set(acceleratorKeys(entry.keys).chord, entry.target);
    }
    // First in the document, so that it is also the first stop of the Tab key. The shell may be quicker than the parser.
    const show = (): void => document.documentElement.prepend(this.#host);
    // At the very start of loading there is no root element yet; by the first change of readyState
    // there is one.
    if (document.documentElement as HTMLElement | null) show();
    else document.addEventListener('readystatechange', show, { once: true });
  }

  update(states: States): void {
    // Merges, so a target that is not mentioned keeps its state. Rows already on screen are not
    // redrawn, but #choose looks up whether the item is enabled again.
    for (const [target, state] of Object.entries(states)) this.#states.set(target, state);
  }

  /** What a chord does now, if anything. */
  action(chord: string): (() => void) | undefined {
    if (!this.#host.isConnected) return undefined;
    if (chord === 'f10') return () => this.toggle();
    const target = this.#chords.get(chord);
    // A disabled item gives undefined, just like a chord that no item has, so the caller sees no
    // action for the key.
    return target === undefined || !this.#isEnabled(target) ? undefined : () => this.#run(target);
  }

  toggle(): void {
    if (this.#levels.length) return this.close();
    if (!this.#host.isConnected) return;
    if (document.activeElement instanceof HTMLIFrameElement) {
      // The keys would go to the frame.
      this.#focused = document.activeElement;
      this.#opener.focus();
    }
    this.#opener.ariaExpanded = 'true';
    const { left, bottom } = this.#opener.getBoundingClientRect();
    // Wrapped as entries, the top menus become rows of a first level, and #open needs no special
    // case for them.
    const entries = this.#menus.map((menu): MenuEntry => ({ kind: 'menu', ...menu }));
    this.#begin(entries, 'Application menu', left, bottom + 4, this.#run);
    this.#point(0, this.#levels[0]?.rows[0]);
  }

  /** A menu of its own at the pointer. */
  openAt(
    { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>,
    entries: readonly MenuEntry[],
    states: States,
    run: (target: string) => void,
  ): void {
    // #begin needs an empty stack; with old levels left in it, the new menu would count as a
    // submenu.
    this.close();
    if (!this.#host.isConnected) return;
    this.update(states);
    this.#begin(entries, 'Text', clientX, clientY, run);
  }

  #begin(entries: readonly MenuEntry[], label: string, left: number, top: number, run: (target: string) => void): void {
    this.#chosen = run;
    // close merely hides the layer, so the panels of the previous opening are removed here.
    this.#layer.replaceChildren(this.#spoken);
    // Has to be shown before #open, which measures the panel: in a hidden popover its width and
    // height would be 0.
    this.#layer.showPopover();
    this.#open(entries, label, left, top);
  }

  close(): void {
    if (!this.#levels.length) return;
    // A submenu still waiting for its timer would otherwise open after the menu has closed.
    clearTimeout(this.#pointing);
    this.#levels = [];
    this.#layer.hidePopover();
    this.#opener.ariaExpanded = 'false';
    this.#focused?.focus();
    this.#focused = undefined;
  }

  #isEnabled(target: string): boolean {
    return this.#states.get(target)?.enabled ?? true;
  }

  #open(entries: readonly MenuEntry[], label: string, left: number, top: number): void {
    const panel = make('div', { className: 'menu', role: 'menu', ariaLabel: label });
    const rows: Row[] = [];
    // Taken before the push below, so it is the index that this level gets. The row listeners keep
    // it.
    const depth = this.#levels.length;
    for (const entry of entries) {
      if (entry.kind === 'line') {
        panel.append(make('hr'));
        continue;
      }
      const row = { choice: entry, element: this.#row(entry) };
      // Moving, not entering: a menu that opens under a resting pointer leaves the choice to the keys.
      row.element.addEventListener('pointermove', () => this.#pointSoon(depth, row));
      row.element.addEventListener('click', () => this.#choose(depth, row));
      panel.append(row.element);
      rows.push(row);
    }
    panel.classList.toggle('items', depth > 0);
    // One item that can be ticked indents the whole panel, which keeps the labels in line.
    panel.classList.toggle(
      'ticked',
      entries.some((entry) => entry.kind === 'item' && entry.tick),
    );
    this.#levels.push({ panel, rows, current: undefined });
    this.#layer.append(panel);
    // Keeps 8 pixels to the right and lower edges. In a window 1280 wide, a panel of 244 asked for
    // at 1200 goes to 1028. The style caps the height at the window less 16, so a long menu starts
    // at 8 and scrolls.
    panel.style.left = `${Math.min(left, innerWidth - panel.offsetWidth - 8)}px`;
    panel.style.top = `${Math.max(8, Math.min(top, innerHeight - panel.offsetHeight - 8))}px`;
  }

  #row(choice: Choice): HTMLElement {
    const row = make('div', { className: 'row', role: 'menuitem' }, choice.label);
    if (choice.kind === 'menu') {
      row.ariaHasPopup = 'menu';
      row.append(marked(icon(ICONS.more, 12), 'more'));
      return row;
    }
    if (!this.#isEnabled(choice.target)) row.ariaDisabled = 'true';
    if (choice.tick) {
      const ticked = this.#states.get(choice.target)?.ticked ?? false;
      row.role = 'menuitemcheckbox';
      row.ariaChecked = String(ticked);
      if (ticked) row.prepend(marked(icon(ICONS.tick, 14), 'tick'));
    }
    if (choice.keys) row.append(make('span', { className: 'key' }, acceleratorKeys(choice.keys).label));
    return row;
  }

  #pointSoon(depth: number, row: Row): void {
    // Movement restarts the wait, and reaching a row of the submenu cancels it, so a slanting path
    // into the submenu does not close it.
    clearTimeout(this.#pointing);
    // Nothing is left to do for the current row if it is an item or its submenu is already open.
    if (this.#levels[depth]?.current === row && (row.choice.kind === 'item' || this.#levels.length > depth + 1)) return;
    const point = (): void => {
      this.#point(depth, row);
      if (row.choice.kind === 'menu') this.#enter(depth, row);
    };
    if (this.#levels.length > depth + 1) this.#pointing = setTimeout(point, CROSSING_MS);
    else point();
  }

  /** Makes a row the current one and closes what another had opened. */
  #point(depth: number, row: Row | undefined): void {
    const level = this.#levels[depth];
    if (!level) return;
    // Pointing at the same row again keeps the submenu that it opened.
    if (level.current !== row) {
      for (const { panel } of this.#levels.splice(depth + 1)) panel.remove();
    }
    level.current?.element.classList.remove('current');
    level.current = row;
    row?.element.classList.add('current');
    row?.element.scrollIntoView({ block: 'nearest' });
    this.#spoken.textContent = row?.choice.label ?? '';
  }

  #enter(depth: number, { choice, element }: Row): void {
    // Relies on #point having run for this row: a deeper level that is still there must then be
    // the row's own submenu. An empty menu opens nothing.
    if (choice.kind !== 'menu' || !choice.entries.length || this.#levels.length > depth + 1) return;
    const { top } = element.getBoundingClientRect();
    const { right = 0 } = this.#levels[depth]?.panel.getBoundingClientRect() ?? {};
    // The 5 pixels are the panel's border of 1 and padding of 4, so the first row of the submenu
    // lines up with the row that opened it.
    this.#open(choice.entries, choice.label, right + 2, top - 5);
  }

  #choose(depth: number, row: Row): void {
    clearTimeout(this.#pointing);
    this.#point(depth, row);
    if (row.choice.kind === 'menu') return this.#enter(depth, row);
    if (!this.#isEnabled(row.choice.target)) return;
    // Closing first returns the focus to the frame that had it, so the command acts there and not
    // on the opener.
    this.close();
    this.#chosen(row.choice.target);
  }

  /** An open menu has all keys. */
  #key(event: KeyboardEvent): void {
    const depth = this.#levels.length - 1;
    const level = this.#levels[depth];
    // With no menu open the depth is -1 and there is no level, so the key goes on untouched.
    if (!level) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const { rows, current } = level;
    const at = current ? rows.indexOf(current) : -1;
    switch (event.key) {
      case 'Escape':
      case 'Tab':
      case 'F10':
      case 'Alt':
        return this.close();
      case 'ArrowDown':
        // Wraps round: without a current row, at is -1 and leads to 0; from the last of five, (4 +
        // 1) % 5 is 0 too.
        return this.#point(depth, rows[(at + 1) % rows.length]);
      case 'ArrowUp':
        return this.#point(depth, rows.at(at <= 0 ? -1 : at - 1));
      case 'Home':
        return this.#point(depth, rows[0]);
      case 'End':
        return this.#point(depth, rows.at(-1));
      case 'ArrowLeft':
        // #backTo runs first, as an argument, and returns the row that opened the submenu, so the
        // choice lands there again.
        if (depth > 0) this.#point(depth - 1, this.#backTo(depth - 1));
        return;
      case 'ArrowRight':
      case 'Enter':
      case ' ':
        if (!current || (event.key === 'ArrowRight' && current.choice.kind !== 'menu')) return;
        this.#choose(depth, current);
        // After an item there is no level at this depth and #point does nothing; after a submenu
        // its first row becomes current.
        return this.#point(depth + 1, this.#levels[depth + 1]?.rows[0]);
      default: {
        // The search starts behind the current row and wraps. With Cut, Copy and Paste and Cut
        // current, "c" goes to Copy and the next "c" back to Cut.
        const named = [...rows.slice(at + 1), ...rows].find(({ choice }) =>
          choice.label.startsWith(event.key.toUpperCase()),
        );
        if (named) this.#point(depth, named);
      }
    }
  }

  /** Closes the levels above one and gives the row that had opened them. */
  #backTo(depth: number): Row | undefined {
    for (const { panel } of this.#levels.splice(depth + 1)) panel.remove();
    return this.#levels[depth]?.current;
  }
}

/**
 * Goes down through submenus, so items at any depth get their chords.
 */
function itemsOf(entries: readonly MenuEntry[]): Extract<MenuEntry, { kind: 'item' }>[] {
  return entries.flatMap((entry) =>
    entry.kind === 'item' ? entry : entry.kind === 'menu' ? itemsOf(entry.entries) : [],
  );
}

function marked(element: SVGElement, name: string): SVGElement {
  element.classList.add(name);
  return element;
}

/** The Alt key alone opens the menu, as in other applications of these systems. */
function openByAlt(open: () => void): void {
  if (isMac) return;
  let alone = false;
  // Another key while Alt is down clears the flag, and so does the key repeat of Alt, so a long
  // hold does not open the menu.
  addEventListener('keydown', (event) => (alone = event.key === 'Alt' && !event.repeat), true);
  for (const type of ['pointerdown', 'blur', 'wheel']) addEventListener(type, () => (alone = false), true);
  addEventListener(
    'keyup',
    (event) => {
      if (event.key === 'Alt' && alone) open();
      alone = false;
    },
    true,
  );
}
