import type { OriginAccess } from '../origin/origin-access.ts';
import type { Session } from '../browser/pipe.ts';

interface Paused {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string; headers: Record<string, string> };
}

const withoutFragment = (address: string): string => address.split('#')[0] ?? '';

/** Decides which documents a window and its frames may load, and leads scheme addresses to where they are served. */
export class Navigation {
  readonly #origin: OriginAccess;
  readonly #top: string;
  readonly #selfReferring: readonly string[];
  /** Frames that have shown a sandbox document: an address of their choice could carry data away. */
  readonly #sealed = new Set<string>();
  #address = '';

  constructor(origin: OriginAccess, topFrame: string, selfReferring: readonly string[]) {
    this.#origin = origin;
    this.#top = topFrame;
    this.#selfReferring = selfReferring;
  }

  /** The shell sends the window there; from then on the page may only reload itself. */
  allow(address: string): void {
    this.#address = withoutFragment(address);
  }

  /** Whether a frame shows, or has shown, a document that may reach nothing by itself. */
  isSealed(frame: string): boolean {
    return this.#sealed.has(frame);
  }

  watchPage(session: Session): void {
    this.#watch(session, ['cvl-*']);
  }

  watchFrame(session: Session): void {
    this.#watch(session, []);
  }

  #watch(session: Session, schemes: readonly string[]): void {
    session.on<Paused>('Fetch.requestPaused', (paused) => this.#decide(session, paused));
    const others = [...schemes, ...this.#selfReferring.map((beginning) => `${beginning}*`)];
    const patterns = [{ urlPattern: '*', resourceType: 'Document' }, ...others.map((urlPattern) => ({ urlPattern }))];
    session.post('Fetch.enable', { patterns });
  }

  #decide(session: Session, { requestId, frameId, resourceType, request: { url, headers } }: Paused): void {
    if (url.startsWith('cvl-')) {
      const location = { name: 'Location', value: this.#origin.toWire(url) };
      session.post('Fetch.fulfillRequest', { requestId, responseCode: 307, responseHeaders: [location] });
    } else if (resourceType === 'Document' && !this.#mayLoad(frameId, url)) {
      session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else {
      const refersToItself = this.#selfReferring.some((beginning) => url.startsWith(beginning));
      session.post('Fetch.continueRequest', { requestId, ...(refersToItself && { headers: referring(url, headers) }) });
    }
  }

  #mayLoad(frame: string, address: string): boolean {
    if (frame === this.#top) return withoutFragment(address) === this.#address;
    const isSandbox = this.#origin.toScheme(address).startsWith('cvl-sandbox:');
    if (isSandbox) this.#sealed.add(frame);
    return isSandbox || !this.#sealed.has(frame);
  }
}

/** Some players refuse to play for a page without a public address. */
function referring(address: string, headers: Readonly<Record<string, string>>): { name: string; value: string }[] {
  const { origin } = new URL(address);
  const others = Object.entries(headers).filter(([name]) => !/^(referer|origin)$/i.test(name));
  return [...others, ['Referer', `${origin}/`], ['Origin', origin]].map(([name = '', value = '']) => ({ name, value }));
}
