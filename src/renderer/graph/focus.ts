import type { GraphModel } from './graph-model.ts';

const FADE_MS = 160;
const LONGEST_STEP_MS = 50;
const FADED = 0.12;

export const opacityOf = (focus: number): number => FADED + (1 - FADED) * focus;

/** How much each dot and link stands out, from 0 to 1, while one dot is pointed at. */
export class Focus {
  readonly #model: GraphModel;
  readonly dots: Float32Array;
  readonly links: Float32Array;
  /** What nearly all have in common; the others stand out more. */
  least = 1;
  #last = 0;

  constructor(model: GraphModel) {
    this.#model = model;
    this.dots = new Float32Array(model.dots.length).fill(1);
    this.links = new Float32Array(model.links.length).fill(1);
  }

  /** Goes on fading around the dot that is pointed at; true once there is nothing left to fade. */
  advance(hovered: number | null, now: number): boolean {
    const step = Math.min(LONGEST_STEP_MS, now - this.#last) / FADE_MS;
    this.#last = now;
    this.least = 1;
    const near = hovered === null ? null : this.#model.neighbours[hovered]!;
    let isDone = true;
    const fade = (values: Float32Array, place: number, isNear: boolean): void => {
      const value = values[place]!;
      const wanted = isNear ? 1 : 0;
      values[place] = wanted > value ? Math.min(1, value + step) : Math.max(0, value - step);
      isDone &&= values[place] === wanted;
      this.least = Math.min(this.least, values[place]!);
    };
    for (let place = 0; place < this.dots.length; place++) {
      fade(this.dots, place, !near || place === hovered || near.has(place));
    }
    for (const [place, [from, to]] of this.#model.links.entries()) {
      fade(this.links, place, !near || from === hovered || to === hovered);
    }
    return isDone;
  }

  /** The places whose value is above the common one. */
  standingOut(values: Float32Array): number[] {
    const places: number[] = [];
    if (this.least < 1) for (const [place, value] of values.entries()) if (value > this.least) places.push(place);
    return places;
  }
}
