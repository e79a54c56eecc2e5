import { INNER, WIRE } from '../src/window/inner.ts';
import type { ItemState, Menu } from '../src/window/menubar.ts';
import { DiskPaths } from './disk-paths.ts';
import { closeFrame } from './frame.ts';
import { holdWhileAsking } from './holding.ts';
import { handleKeys } from './keys.ts';
import { stayOnPage } from './leaving.ts';
import { PageMenu } from './menubar.ts';
import type { PageWire } from './page-wire.ts';
import { offerTextMenu } from './text-menu.ts';
import { connectWire } from './wire.ts';

type Bridge = (wire: PageWire) => void;

const RESTED_MS = 250;

/** Runs in every frame of the window before its own scripts, and does most only for a page of ours at the top. */
export function openPage(place: { uiOrigin: string; startAddress: string }, bridge: () => Bridge): void {
  const outlet = closeFrame();
  const isOurs = location.origin === place.uiOrigin && location.origin + location.pathname !== place.startAddress;
  if (self !== top || !isOurs || !outlet) return;
  const { wire, take } = connectWire(outlet);
  // First of all listeners, so that none hears what is held back.
  const hold = holdWhileAsking(() => wire.say(INNER.focus));
  wire.on(INNER.asking, (asking) => hold(asking === true));
  Object.defineProperty(window, WIRE.inlet, { value: take });

  // Before the menu, which may open for the last key and then has the next one.
  handleKeys((chord) => menu.action(chord));
  const menu = new PageMenu((target) => wire.say(INNER.menuChosen, target));
  wire.on(INNER.menus, (value) => {
    const { menus, states } = value as { menus: Menu[]; states: Record<string, ItemState> };
    menu.draw(menus, states);
  });
  wire.on(INNER.menuStates, (states) => menu.update(states as Record<string, ItemState>));
  wire.on(INNER.frameKey, (key) => pressed(key as KeyboardEventInit));

  stayOnPage((address) => wire.say(INNER.leave, address));
  reportFocus(() => wire.say(INNER.focus));
  reportRest(() => wire.say(INNER.resized));
  offerTextMenu(menu, (command) => wire.say(INNER.edit, command));

  wire.say(INNER.ready);
  const paths = new DiskPaths((coming) => wire.ask(INNER.files, coming));
  bridge()({ ...wire, diskPath: (file) => paths.of(file) });
}

function pressed(key: KeyboardEventInit): void {
  const event = new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true, composed: true });
  (document.activeElement ?? document.body).dispatchEvent(event);
}

/** A click into a frame takes the focus from the page, but not from the window. */
function reportFocus(say: () => void): void {
  let focused = document.hasFocus();
  addEventListener('blur', () => (focused = document.hasFocus()));
  addEventListener('focus', () => {
    if (!focused) say();
    focused = true;
  });
}

function reportRest(say: () => void): void {
  let resting: ReturnType<typeof setTimeout> | undefined;
  addEventListener('resize', () => {
    clearTimeout(resting);
    resting = setTimeout(say, RESTED_MS);
  });
}
