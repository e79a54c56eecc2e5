/*
 * Turns a page that the browser has already opened into an application window. Listeners, frame
 * handling and page scripts are posted to the page's session first, then the window's place is
 * read and set, and last come the handlers of the wire and the object that callers get. Events
 * from the page, its frames and a one-second beat go through emitters and helpers to the `on…`
 * methods, while calls on the window become messages to the page's session or to the browser's.
 * The closing steps share `open`, which turns false once the target has closed.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { BrowserProcess } from '../browser/browser-process.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { hearConsole, type MessageLevel } from './console.ts';
import { answerDiskPaths } from './disk-paths.ts';
import { prepareFrames } from './frames.ts';
import { INNER } from './inner.ts';
import { Loader } from './loader.ts';
import { Navigation } from './navigation.ts';
import type { OriginAccess } from '../origin/origin-access.ts';
import { pageScript } from '../origin/page-script.ts';
import { logUnlessGone, type Session } from '../browser/pipe.ts';
import { ICON_SIZE, type ShownWindows } from '../system/shown-windows.ts';
import { PlacementWatch } from './placement.ts';
import { Pulse } from './pulse.ts';
import type { Target } from '../browser/targets.ts';
import type { AppWindow, EditCommand, WindowOptions } from './window.ts';
import { fromText } from './wire-text.ts';
import { ShellWire } from './wire.ts';

const PAGE = new URL('../../page/main.ts', import.meta.url);
const ICON = new URL('../../page/icon.ts', import.meta.url);
/**
 * The beat both asks the page for a sign of life and looks up the window's place. With a patience
 * of 8, one beat asks and the eighth beat after it, about 8 seconds later, reports a page that has
 * not answered.
 */
const BEAT_MS = 1000;
const PATIENCE = 8;
const LAST_WORDS_MS = 1000;
const EDIT_COMMANDS: Partial<Record<EditCommand, string>> = { pastePlain: 'pasteAndMatchStyle' };

/** Makes a window of the application out of a page that the browser has opened on the start address. */
export async function openAppWindow(
  browser: BrowserProcess,
  target: Target,
  origin: OriginAccess,
  options: WindowOptions,
): Promise<AppWindow> {
  const { session: page, id: targetId } = target;
  const { devTools } = browser;
  const [focus, closed] = [new Emitter(), new Emitter()];
  const [leave, frameLeave] = [new Emitter<string>(), new Emitter<string>()];
  const messages = new Emitter<{ level: MessageLevel; text: string }>();
  // The wire gets `window` through a function because the constant is declared further down;
  // calling that function earlier would throw.
  const wire = new ShellWire(page, { frame: targetId, origin: origin.uiOrigin }, () => ({ window, topFrame: true }));
  const pulse = new Pulse(page, options.patience ?? PATIENCE);
  const navigation = new Navigation(origin, targetId, options.selfReferring ?? []);
  const loader = new Loader(devTools, target, origin, navigation);
  // Addresses that the origin owns are dropped here, so they do not reach `onLeave`.
  const leaveFor = (address: string): void => {
    if (!origin.owns(address)) leave.emit(address);
  };
  const setBackground = (colour: string): void =>
    page.post('Emulation.setDefaultBackgroundColorOverride', { color: rgb(colour) });

  hearConsole(page, (level, text) => messages.emit({ level, text }));
  hearOpenings(page, leaveFor);
  answerDiskPaths(page, wire);
  navigation.watchPage(page);
  const frames = prepareFrames(page, {
    onKey: (key) => wire.tell(INNER.frameKey, key),
    onLink: (address) => frameLeave.emit(address),
    onAttached(frame, id) {
      // Asked at each opening, not once when the frame attaches, since a frame becomes sealed only
      // when it loads its first sandbox document.
      hearOpenings(frame, (address) => (navigation.isSealed(id) ? frameLeave.emit(address) : leaveFor(address)));
      navigation.watchFrame(frame);
    },
  });
  preparePage(page, origin, options);
  setBackground(options.background);
  const [place] = await Promise.all([
    PlacementWatch.start(devTools, targetId, options.smallest),
    // The page's process works in order, but navigating goes past it: once it answers this, it knows all of the above.
    page.send('Runtime.evaluate', { expression: '1' }),
  ]);
  if (options.placement) await place.put(options.placement);

  wire.hear(INNER.focus, () => focus.emit());
  wire.hear(INNER.leave, (_, [address]) => leaveFor(String(address)));
  wire.hear(INNER.resized, () => void place.keepSize().catch(logUnlessGone));
  wire.hear(INNER.ready, () => {
    loader.ready();
    void browser.shown.then((shown) => shown && showIcon(page, shown)).catch(logUnlessGone);
  });
  wire.hear(INNER.edit, (_, [command]) => void window.edit(command as EditCommand).catch(logUnlessGone));
  // Unreferenced, so the beat alone does not keep the process running.
  const beating = setInterval(() => {
    pulse.beat();
    place.look().catch(logUnlessGone);
  }, BEAT_MS).unref();
  let open = true;
  void target.closed.then(() => {
    open = false;
    clearInterval(beating);
    closed.emit();
  });

  const window: AppWindow = {
    origin,
    wire,
    // A getter, since a plain property would keep the value from the moment the object was made.
    get open() {
      return open;
    },
    sendPort: (channel, value, address) => wire.sendPort(channel, value, address),
    show: (name, fragment) => loader.show(name, fragment),
    fragment: () => loader.fragment,
    placement: () => place.now,
    setBackground,
    setFrameColours: frames.setColours,
    raise: () => devTools.send('Target.activateTarget', { targetId }),
    emptyCache: () => page.send('Network.clearBrowserCache'),
    endPage: () => endPage(devTools, page, targetId),
    edit: (command) =>
      page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [EDIT_COMMANDS[command] ?? command] }),
    inspect: () => devTools.send('Target.openDevTools', { targetId }),
    async close() {
      page.post('Page.close'); // lets the page save, if it still answers
      // The page gets one second. If it closes in time, `open` is false and nothing more is sent;
      // otherwise the browser is told to close the target, and the promise settles only after that
      // has happened.
      await Promise.race([target.closed, pause(LAST_WORDS_MS, undefined, { ref: false })]);
      if (open) devTools.post('Target.closeTarget', { targetId });
      await target.closed;
    },
    onPlacement: (f) => place.onChange(f),
    onTrouble: (f) => loader.onTrouble(f),
    onResponding: (f) => pulse.onChange(f),
    onFocus: focus.on,
    onLeave: leave.on,
    onFrameLeave: frameLeave.on,
    onMessage: (f) => messages.on(({ level, text }) => f(level, text)),
    onClosed: closed.on,
  };
  return window;
}

/** The scripts and rights of every page that the window will show. */
function preparePage(page: Session, origin: OriginAccess, { bridgeScript, mayLeave }: WindowOptions): void {
  const { uiOrigin, startAddress, cookie, schemeScript } = origin;
  // The bridge script is put inside an arrow function, so it must be an expression and runs only
  // when `openPage` calls for it.
  const start = `(${pageScript(PAGE, 'openPage')})(${JSON.stringify({ uiOrigin, startAddress })}, () => (${bridgeScript}))`;
  page.post('Page.enable');
  page.post('Runtime.enable');
  page.post('Network.setCookie', { ...cookie, domain: undefined, url: uiOrigin, httpOnly: true, sameSite: 'Strict' });
  // These run only in documents created from now on, so they have to be registered before the
  // window is sent to its first page.
  for (const source of [schemeScript, start]) page.post('Page.addScriptToEvaluateOnNewDocument', { source });
  for (const name of ['clipboard-read', 'clipboard-write']) {
    page.post('Browser.setPermission', { origin: uiOrigin, permission: { name }, setting: 'granted' });
  }
  // The page itself gets no say: it has saved what there is when it is hidden, and the rest is for the person to decide.
  const answer = async (): Promise<void> => {
    // Without `mayLeave`, or when it fails, the page may be left; an answer of false keeps it.
    const accept = (await mayLeave?.().catch(() => true)) ?? true;
    page.post('Page.handleJavaScriptDialog', { accept });
  };
  page.on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
    if (type === 'beforeunload') void answer();
  });
}

/** New windows that the page script could not catch, such as those of foreign frames, where somebody must have clicked. */
function hearOpenings(session: Session, leaveFor: (address: string) => void): void {
  session.on<{ url: string; userGesture: boolean }>('Page.windowOpen', ({ url, userGesture }) => {
    if (userGesture) leaveFor(url);
  });
}

/** Window managers get the page's own icon, large enough for a list of windows. */
async function showIcon(page: Session, shown: ShownWindows): Promise<void> {
  const expression = `(${pageScript(ICON, 'iconPixels')})(${ICON_SIZE})`;
  const { result } = await page.send<{ result: { value?: string } }>('Runtime.evaluate', {
    expression,
    awaitPromise: true,
  });
  if (result.value !== undefined) shown.showIcon(fromText(result.value) as Uint8Array);
}

/**
 * A crashed page cannot reply to the command that crashed it, so the end is read from the
 * browser's session, where crashes of other targets can arrive too. Listening starts before the
 * command goes out, or the event could be missed.
 */
function endPage(devTools: Session, page: Session, id: string): Promise<void> {
  return new Promise((resolve) => {
    const stop = devTools.on<{ targetId: string }>('Target.targetCrashed', ({ targetId }) => {
      if (targetId !== id) return;
      stop();
      resolve();
    });
    page.post('Page.crash');
  });
}

/**
 * Takes six hex digits after one sign: '#1e2a3b' gives 30, 42 and 59. A short form such as '#fff'
 * would be read as the number 4095 and give 0, 15 and 255.
 */
function rgb(colour: string): { r: number; g: number; b: number; a: number } {
  const value = Number.parseInt(colour.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255, a: 1 };
}
