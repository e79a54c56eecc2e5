import type { AppWindow, Trouble } from '@corvelane/desktop';

export const READY_TIMEOUT_MS = 20_000;
export const UNRESPONSIVE_BUTTONS = ['Wait', 'Reload'] as const;
const [WAIT, RELOAD] = [0, 1];

interface RecoveryOptions {
  window: Pick<AppWindow, 'open' | 'endPage' | 'onTrouble' | 'onResponding'>;
  showApp(fragment: string): Promise<void>;
  showErrorPage(): Promise<void>;
  /** Asks whether to wait for a page that does not respond; the signal withdraws the question. */
  ask(signal: AbortSignal): Promise<number>;
}

/** Brings back a page that crashes, hangs or never reports that it is ready. */
export class WindowRecovery {
  readonly #options: RecoveryOptions;
  #automaticReloadUsed = false;
  #recovered = false;
  /** The current load has had its trouble, and what follows from it is no news. */
  #troubled = false;
  #showsErrorPage = false;
  #endingHungPage = false;
  #openDialog: AbortController | null = null;
  #readyTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: RecoveryOptions) {
    this.#options = options;
    options.window.onTrouble((trouble) => this.#onTrouble(trouble));
    options.window.onResponding((responding) => (responding ? this.#dismissDialog() : void this.#offerReload()));
  }

  /** Whether the page was loaded again after trouble. */
  get recovered(): boolean {
    return this.#recovered;
  }

  load(fragment = ''): void {
    this.#load(fragment, false);
  }

  /** Starts over at the home route, since the one before may have been the trouble. */
  recover(): void {
    this.#load('', true);
  }

  ready(): void {
    clearTimeout(this.#readyTimer);
  }

  #load(fragment: string, recovered: boolean): void {
    if (!this.#options.window.open) return;
    this.#recovered = recovered;
    this.#troubled = this.#showsErrorPage = false;
    this.#dismissDialog();
    this.ready();
    this.#readyTimer = setTimeout(() => this.#trouble('no window-ready in time'), READY_TIMEOUT_MS).unref();
    this.#show(this.#options.showApp(fragment));
  }

  #onTrouble(trouble: Trouble): void {
    if (this.#showsErrorPage) console.error('window: the error page did not load');
    else if (trouble.kind === 'load-failed') this.#trouble(`load failed with ${trouble.code}`);
    else if (!this.#endingHungPage) this.#trouble(`renderer gone: ${trouble.how}`);
  }

  #trouble(what: string): void {
    if (!this.#options.window.open || this.#troubled) return;
    this.#troubled = true;
    this.ready();
    console.warn(`window: ${what}`);
    setImmediate(() => {
      if (this.#automaticReloadUsed) return this.#showErrorPage();
      this.#automaticReloadUsed = true;
      this.recover();
    });
  }

  #showErrorPage(): void {
    if (!this.#options.window.open) return;
    this.#showsErrorPage = true;
    this.#dismissDialog();
    this.#show(this.#options.showErrorPage());
  }

  /** Pages that do not come are reported as trouble; what fails here is a window that has just gone. */
  #show(shown: Promise<void>): void {
    shown.catch((error: unknown) => {
      if (this.#options.window.open) console.error('window: the page could not be shown', error);
    });
  }

  async #offerReload(): Promise<void> {
    if (this.#openDialog) return;
    const dialog = new AbortController();
    this.#openDialog = dialog;
    const answer = await this.#options.ask(dialog.signal).catch((error: unknown) => {
      console.error('window: the not-responding dialog failed', error);
      return WAIT;
    });
    // Withdrawn meanwhile: the page has come back, or another one is loading.
    if (this.#openDialog !== dialog) return;
    this.#openDialog = null;
    if (answer !== RELOAD || !this.#options.window.open) return;
    this.#endingHungPage = true;
    await this.#options.window.endPage();
    this.#endingHungPage = false;
    this.recover();
  }

  #dismissDialog(): void {
    this.#openDialog?.abort();
    this.#openDialog = null;
  }
}

/** Loads the page anew where it is, with nothing taken from the browser's cache. */
export async function forceReloadWindow(
  window: Pick<AppWindow, 'fragment' | 'emptyCache'>,
  load: (fragment: string) => void,
): Promise<void> {
  const fragment = window.fragment();
  await window.emptyCache().catch((error: unknown) => console.warn('window: the cache could not be emptied', error));
  load(fragment);
}
