import { drawGraph, drawNamesLayer, type Layer, type Layers, namesInSight, type Scene } from './draw-graph.ts';
import { Focus } from './focus.ts';
import { type GraphColours, graphColours } from './graph-colours.ts';
import { type GraphModel, NO_GRAPH } from './graph-model.ts';
import { type GraphPicture, type GraphWorker, startGraphWorker } from './graph-worker.ts';
import {
  ACTUAL_SIZE,
  dotAt,
  dotTowards,
  fitted,
  type Point,
  type Size,
  toGraph,
  type Viewport,
  zoomedAt,
} from './viewport.ts';

/** While the dots settle, the view follows them at every so many steps. */
const FIT_EVERY = 10;
/** Drawing names may take this part of the time, so that the rest stays fluid. */
const SHARE_OF_NAMES = 0.1;
const SMALLEST: Size = { width: 320, height: 240 };
const UNKNOWN: Size = { width: 800, height: 600 };

/**
 * The graph on its canvas. A worker arranges and draws the dots and links; here their picture is moved with the view at
 * once, and redrawn as soon as the worker has it sharp.
 */
export class GraphStage {
  readonly #canvas: HTMLCanvasElement;
  #model = NO_GRAPH;
  #colours: GraphColours = graphColours(NO_GRAPH);
  #radii: number[] = [];
  #positions: Float32Array = new Float32Array();
  #focus = new Focus(NO_GRAPH);
  #worker: GraphWorker | undefined;
  #picture: GraphPicture | undefined;
  /** The one that shows most: it stands around the newest until that reaches as far as the view. */
  #overview: GraphPicture | undefined;
  readonly #names = { image: new OffscreenCanvas(1, 1), scene: undefined as Scene | undefined, next: 0 };
  #view = ACTUAL_SIZE;
  #size = UNKNOWN;
  #hovered: number | null = null;
  /** From then on the view is the person's. */
  #userMoved = false;
  #fittedAt = 0;
  #frame = 0;

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas;
  }

  show(model: GraphModel): void {
    this.#worker?.stop();
    this.#model = model;
    this.#radii = model.dots.map(({ radius }) => radius);
    this.#focus = new Focus(model);
    this.#hovered = null;
    this.#fittedAt = 0;
    this.#overview = undefined;
    this.#worker = startGraphWorker(model, this.#size, (picture) => this.#take(picture));
    this.recolour();
    this.#look();
  }

  /** Takes the colours of the theme. */
  recolour(): void {
    this.#colours = graphColours(this.#model);
    this.#worker?.ask({ type: 'colours', dots: this.#colours.dots, links: this.#colours.links });
    this.#draw();
  }

  resize({ width, height }: Size): void {
    const before = this.#size;
    this.#size =
      width && height ? { width: Math.max(SMALLEST.width, width), height: Math.max(SMALLEST.height, height) } : UNKNOWN;
    const { x, y, k } = this.#view;
    if (this.#userMoved) {
      // What is in the middle stays there.
      this.#view = { x: x + (this.#size.width - before.width) / 2, y: y + (this.#size.height - before.height) / 2, k };
    } else if (this.#positions.length === 2 * this.#radii.length) {
      this.#view = fitted(this.#positions, this.#radii, this.#size);
    }
    this.#names.next = 0; // those drawn for the room before are out of shape
    this.#look();
  }

  stop(): void {
    this.#worker?.stop();
    cancelAnimationFrame(this.#frame);
  }

  hover(place: number | null): void {
    this.#hovered = place;
    this.#draw();
  }

  dotAt(point: Point): number | null {
    return dotAt(this.#positions, this.#radii, toGraph(this.#view, point), this.#view.k);
  }

  /** The next dot in the direction of an arrow key, brought into sight. */
  dotTowards(key: string): number | null {
    const centre = { x: this.#size.width / 2, y: this.#size.height / 2 };
    const from = this.#hovered === null ? toGraph(this.#view, centre) : this.#pointOf(this.#hovered);
    const next = dotTowards(key, this.#positions, from);
    if (next === null) return null;
    const { x, y } = this.#pointOf(next);
    const shown = { x: this.#view.x + x * this.#view.k, y: this.#view.y + y * this.#view.k };
    const isInSight = shown.x > 0 && shown.x < this.#size.width && shown.y > 0 && shown.y < this.#size.height;
    if (!isInSight) this.pan(centre.x - shown.x, centre.y - shown.y);
    return next;
  }

  pan(dx: number, dy: number): void {
    this.#moveTo({ ...this.#view, x: this.#view.x + dx, y: this.#view.y + dy });
  }

  zoom(factor: number, at: Point = { x: this.#size.width / 2, y: this.#size.height / 2 }): void {
    this.#moveTo(zoomedAt(this.#view, at, factor));
  }

  hold(place: number, point: Point): void {
    this.#userMoved = true;
    this.#worker?.ask({ type: 'hold', place, ...toGraph(this.#view, point) });
  }

  release(place: number): void {
    this.#worker?.ask({ type: 'release', place });
  }

  #pointOf(place: number): Point {
    return { x: this.#positions[2 * place]!, y: this.#positions[2 * place + 1]! };
  }

  #moveTo(view: Viewport): void {
    this.#userMoved = true;
    this.#view = view;
    this.#look();
  }

  #take(picture: GraphPicture): void {
    if (this.#picture !== this.#overview) this.#picture?.bitmap.close();
    this.#picture = picture;
    if (!this.#overview || picture.view.k <= this.#overview.view.k) {
      this.#overview?.bitmap.close();
      this.#overview = picture;
    }
    this.#positions = picture.positions;
    const { steps, settled } = picture;
    if (!this.#userMoved && steps !== this.#fittedAt && (settled || steps - this.#fittedAt >= FIT_EVERY)) {
      this.#fittedAt = steps;
      this.#view = fitted(this.#positions, this.#radii, this.#size);
      this.#look();
    }
    this.#draw();
  }

  /** Has the dots and links drawn for the view of now. */
  #look(): void {
    this.#worker?.ask({ type: 'look', view: this.#view, size: this.#size, ratio: this.#ratio() });
    this.#draw();
  }

  #ratio(): number {
    return devicePixelRatio || 1;
  }

  /** Once a frame at most, and again while something fades or names are not where they belong. */
  #draw(): void {
    this.#frame ||= requestAnimationFrame((now) => {
      this.#frame = 0;
      this.#fitCanvas();
      const context = this.#canvas.getContext('2d');
      if (!context) return;
      const isDone = this.#focus.advance(this.#hovered, now);
      const scene: Scene = {
        model: this.#model,
        colours: this.#colours,
        shapes: { positions: this.#positions, radii: this.#radii, links: this.#model.links },
        focus: this.#focus,
        view: this.#view,
        size: this.#size,
        ratio: this.#ratio(),
        hovered: this.#hovered,
      };
      const areNamesRight = this.#drawNames(scene, now);
      drawGraph(context, scene, this.#layers());
      if (!isDone || !areNamesRight) this.#draw();
    });
  }

  #layers(): Layers {
    const layerOf = (picture: GraphPicture | undefined): Layer | undefined =>
      picture && { image: picture.bitmap, view: picture.view };
    const { scene, image } = this.#names;
    return {
      picture: layerOf(this.#picture),
      overview: layerOf(this.#overview),
      names: scene && { image, view: scene.view },
    };
  }

  #drawNames(scene: Scene, now: number): boolean {
    const drawn = this.#names.scene;
    const isRight =
      drawn?.view === scene.view &&
      drawn.size === scene.size &&
      drawn.colours === scene.colours &&
      drawn.shapes.positions === scene.shapes.positions;
    if (isRight || now < this.#names.next) return isRight;
    const began = performance.now();
    drawNamesLayer(this.#names.image, scene, namesInSight(scene));
    this.#names.scene = scene;
    this.#names.next = now + (performance.now() - began) / SHARE_OF_NAMES;
    return true;
  }

  #fitCanvas(): void {
    const { width, height } = this.#size;
    const [across, down] = [Math.round(width * this.#ratio()), Math.round(height * this.#ratio())];
    if (this.#canvas.width === across && this.#canvas.height === down) return;
    [this.#canvas.width, this.#canvas.height] = [across, down];
    Object.assign(this.#canvas.style, { width: `${width}px`, height: `${height}px` });
  }
}
