import { Listeners } from './common.ts';
import type { Pipe, Session } from './pipe.ts';

/** A window's page as the browser sees it. */
export interface Target {
  readonly id: string;
  readonly session: Session;
  readonly closed: Promise<void>;
}

interface Attached {
  sessionId: string;
  targetInfo: { targetId: string; url: string; openerId?: string };
}

/** The pages behind the browser's windows. Each waits, before it loads anything, until somebody has prepared it. */
export class Targets {
  readonly #pipe: Pipe;
  readonly #open = new Map<string, Target & { close(): void }>();
  readonly #awaited: ((target: Target) => void)[] = [];
  readonly #none = new Listeners();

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
    this.#none.add(hear);
  }

  end(): void {
    for (const id of this.#open.keys()) this.#closed(id);
  }

  #take({ sessionId, targetInfo: { targetId: id, url, openerId } }: Attached): void {
    const session = this.#pipe.session(sessionId);
    // Pages open no windows; what they wanted to show, they have already reported.
    if (openerId) return this.#pipe.browser.post('Target.closeTarget', { targetId: id });
    const taker = url.startsWith('devtools:') ? undefined : this.#awaited.shift();
    if (!taker) return session.post('Runtime.runIfWaitingForDebugger');
    let close = (): void => {};
    const closed = new Promise<void>((resolve) => (close = resolve));
    const target = { id, session, closed, close };
    this.#open.set(sessionId, target);
    taker(target);
  }

  #closed(sessionId: string): void {
    const target = this.#open.get(sessionId);
    if (!target) return;
    this.#open.delete(sessionId);
    target.close();
    if (this.#open.size === 0) this.#none.tell();
  }
}
