import type { Stop } from '../stop.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { Navigation } from './navigation.ts';
import type { OriginAccess } from '../origin/origin-access.ts';
import type { Session } from '../browser/pipe.ts';
import type { Target } from '../browser/targets.ts';

export type Trouble =
  | { kind: 'load-failed'; code: string }
  | { kind: 'page-ended'; how: 'crashed' | 'killed' | 'memory' };

interface Frame {
  id: string;
  urlFragment?: string;
}

const HOW: Readonly<Record<string, 'killed' | 'memory'>> = {
  killed: 'killed',
  oom: 'memory',
  'out of memory': 'memory',
};

/** Loads the window's pages and tells when one could not be loaded or has ended. */
export class Loader {
  readonly #page: Session;
  readonly #origin: OriginAccess;
  readonly #navigation: Navigation;
  readonly #trouble = new Emitter<Trouble>();
  #fragment = '';
  #showing = false;
  /** Ends the wait for the page that is loading. */
  #settle = (): void => {};

  constructor(browser: Session, { id, session: page }: Target, origin: OriginAccess, navigation: Navigation) {
    this.#page = page;
    this.#origin = origin;
    this.#navigation = navigation;
    page.on<{ frame: Frame }>('Page.frameNavigated', ({ frame }) => {
      if (frame.id === id) this.#fragment = frame.urlFragment?.slice(1) ?? '';
    });
    page.on<{ frameId: string; url: string }>('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === id) this.#fragment = url.split('#').slice(1).join('#');
    });
    // "Back" must not lead to the page before.
    page.on('Page.loadEventFired', () => page.post('Page.resetNavigationHistory'));
    browser.on<{ targetId: string; status: string }>('Target.targetCrashed', ({ targetId, status }) => {
      if (targetId !== id) return;
      this.#showing = false;
      this.#fail({ kind: 'page-ended', how: HOW[status] ?? 'crashed' });
    });
  }

  get fragment(): string {
    return this.#fragment;
  }

  onTrouble(hear: (trouble: Trouble) => void): Stop {
    return this.#trouble.on(hear);
  }

  /** A page has come up and hears what it is told. */
  ready(): void {
    this.#settle();
  }

  /** Lasts until the page hears what it is told, or does not come. */
  async show(page: string, fragment?: string): Promise<void> {
    this.#settle();
    let settle = (): void => {};
    const settled = new Promise<void>((resolve) => (settle = resolve));
    this.#settle = settle;
    // From a page to itself the browser would only follow the fragment.
    if (this.#showing) await this.#go(this.#origin.startAddress);
    if (this.#settle !== settle) return; // a newer wish has overtaken this one
    this.#showing = true;
    await this.#go(this.#origin.pageAddress(page, fragment));
    await settled;
  }

  async #go(url: string): Promise<void> {
    this.#navigation.allow(url);
    const { errorText } = await this.#page.send<{ errorText?: string }>('Page.navigate', { url });
    if (errorText === 'net::ERR_ABORTED') this.#settle(); // overtaken, not failed
    else if (errorText) this.#fail({ kind: 'load-failed', code: errorText.replace('net::', '') });
  }

  #fail(trouble: Trouble): void {
    this.#settle();
    this.#trouble.emit(trouble);
  }
}
