import type { Stop } from '../stop.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { Session } from '../browser/pipe.ts';

/** Feels whether a page still answers. A page that waits for the person in a box of its own counts as well. */
export class Pulse {
  readonly #page: Session;
  readonly #patience: number;
  readonly #changed = new Emitter<boolean>();
  #missed = 0;
  #waiting = false;
  #asking = false;
  #responding = true;

  /** The patience counts in beats, not in time: after a sleeping computer wakes, no page is late. */
  constructor(page: Session, patience: number) {
    this.#page = page;
    this.#patience = patience;
    page.on('Page.javascriptDialogOpening', () => {
      this.#asking = true;
      this.#answered();
    });
    page.on('Page.javascriptDialogClosed', () => (this.#asking = false));
  }

  onChange(hear: (responding: boolean) => void): Stop {
    return this.#changed.on(hear);
  }

  beat(): void {
    if (this.#asking) return;
    if (this.#waiting) {
      if (++this.#missed >= this.#patience) this.#set(false);
      return;
    }
    this.#waiting = true;
    // A page that has ended answers no more; that is told elsewhere.
    this.#page.send('Runtime.evaluate', { expression: '1' }).then(
      () => this.#answered(),
      () => this.#answered(),
    );
  }

  #answered(): void {
    this.#waiting = false;
    this.#missed = 0;
    this.#set(true);
  }

  #set(responding: boolean): void {
    if (this.#responding === responding) return;
    this.#responding = responding;
    this.#changed.emit(responding);
  }
}
