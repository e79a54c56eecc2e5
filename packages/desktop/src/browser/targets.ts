import { setTimeout as sleep } from 'node:timers/promises';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { Pipe, Session } from './pipe.ts';

/** A window's page as the browser sees it. */
export interface Target {
  readonly id: string;
  readonly session: Session;
  readonly closed: Promise<void>;
}

const LOOK_MS = 5;
const LOADED = `location.protocol !== 'about:' &&
  (document.readyState === 'complete' || new Promise((resolve) => addEventListener('load', () => resolve(true))))`;

interface Attached {
  sessionId: string;
  targetInfo: { targetId: string; url: string; openerId?: string };
}

/** The pages behind the browser's windows. Each is given away once its first document has loaded. */
export class Targets {
  readonly #pipe: Pipe;
  readonly #open = new Map<string, Target & { close(): void }>();
  readonly #awaited: ((target: Target) => void)[] = [];
  readonly #none = new Emitter();

  constructor(pipe: Pipe) {
    this.#pipe = pipe;
    pipe.browser.on<Attached>('Target.attachedToTarget', (attached) => this.#take(attached));
    pipe.browser.on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) => this.#closed(sessionId));
    const filter = [{ type: 'page' }];
    pipe.browser.post('Target.setDiscoverTargets', { discover: true, filter });
    pipe.browser.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    });
  }

  /** The next window that the application itself opens. */
  next(): Promise<Target> {
    return new Promise((resolve) => this.#awaited.push(resolve));
  }

  get any(): Target | undefined {
    return this.#open.values().next().value;
  }

  onNone(hear: () => void): void {
    this.#none.on(hear);
  }

  end(): void {
    for (const id of this.#open.keys()) this.#closed(id);
  }

  #take({ sessionId, targetInfo: { targetId: id, url, openerId } }: Attached): void {
    const session = this.#pipe.session(sessionId);
    // Pages open no windows; what they wanted to show, they have already reported.
    if (openerId) return this.#pipe.browser.post('Target.closeTarget', { targetId: id });
    session.post('Runtime.runIfWaitingForDebugger');
    const taker = url.startsWith('devtools:') ? undefined : this.#awaited.shift();
    if (!taker) return;
    let close = (): void => {};
    const closed = new Promise<void>((resolve) => (close = resolve));
    const target = { id, session, closed, close };
    this.#open.set(sessionId, target);
    void this.#loaded(sessionId, session).then(() => taker(target));
  }

  /** While the first document is on its way, the page changes processes and forgets what it was told. */
  async #loaded(sessionId: string, page: Session): Promise<void> {
    const isLoaded = (): Promise<boolean> =>
      page.send<{ result: { value: boolean } }>('Runtime.evaluate', { expression: LOADED, awaitPromise: true }).then(
        ({ result }) => result.value,
        () => false,
      );
    while (this.#open.has(sessionId) && !(await isLoaded())) await sleep(LOOK_MS);
  }

  #closed(sessionId: string): void {
    const target = this.#open.get(sessionId);
    if (!target) return;
    this.#open.delete(sessionId);
    target.close();
    if (this.#open.size === 0) this.#none.emit();
  }
}
