import { LiveAnnouncer } from '@angular/cdk/a11y';
import { inject, Injectable } from '@angular/core';

/** Long enough for what ends together, as several agents at work, to be heard as one. */
const GATHERING = 200;

/** Tells people who listen to the screen what others see happen, once they are done with what they hear. */
@Injectable({ providedIn: 'root' })
export class Announcer {
  readonly #voice = inject(LiveAnnouncer);
  #sentences: string[] = [];

  say(sentence: string): void {
    this.#sentences.push(sentence);
    if (this.#sentences.length === 1) setTimeout(() => this.#speak(), GATHERING);
  }

  #speak(): void {
    const said = this.#sentences.join(' ');
    this.#sentences = [];
    void this.#voice.announce(said, 'polite');
  }
}
