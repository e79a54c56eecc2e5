import {
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { formatBytes, type GraphData, sameValue } from '@corvelane/protocol';
import { inBackground, turns } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { ThemeService } from '../app/theme/theme-service.ts';
import { PLUGINS_IN_TREE } from '../sidebar/plugins-in-tree.ts';
import { EmptyState } from '../ui/empty-state.ts';
import { fileKindLabel } from '../ui/format/files.ts';
import { Icon } from '../ui/icon.ts';
import { drawGraph } from './draw-graph.ts';
import { Focus } from './focus.ts';
import { graphModel, NO_GRAPH } from './graph-model.ts';
import { firstPositions, type Layout, type LayoutNews, startLayout } from './layout.ts';
import { ACTUAL_SIZE, dotAt, dotTowards, fitted, type Point, type Size, toGraph, zoomedAt } from './viewport.ts';

/** While the dots settle, the view follows them at every so many steps. */
const FIT_EVERY = 10;
const CLICK_SLOP = 4;
const KEY_ZOOM = 1.25;
const LEAST_SIZE: Size = { width: 320, height: 240 };
const SIZE_UNKNOWN: Size = { width: 800, height: 600 };

/** A press on the canvas: it drags a dot or the whole view, or was a click. */
interface Press {
  dot: number | null;
  at: Point;
  last: Point;
  isClick: boolean;
}

/** All files of the workspace as dots, and the links between them as lines. */
@Component({
  selector: 'cvl-graph',
  imports: [EmptyState, Icon],
  host: { class: 'relative block' },
  template: `
    <canvas
      #canvas
      class="absolute inset-0 touch-none outline-offset-[-3px]"
      tabindex="0"
      role="application"
      aria-label="Graph of the workspace. Arrow keys go from item to item, Enter opens, plus and minus zoom."
      [style.cursor]="hovered() === null ? 'default' : 'pointer'"
      (pointerdown)="onPointerDown($event)"
      (pointermove)="onMove($event)"
      (pointerup)="onPointerUp()"
      (pointercancel)="endPress()"
      (pointerleave)="press || hover(null)"
      (wheel)="onWheel($event)"
      (keydown)="onKey($event)"
      (blur)="hover(null)"
    ></canvas>
    @if (empty()) {
      <div cvlEmptyState class="relative">
        <cvl-icon name="lucideWaypoints" size="24" />Nothing in this workspace yet, so there is nothing to show.
      </div>
    } @else {
      <p class="pointer-events-none absolute bottom-3 left-4 text-meta text-muted-foreground" aria-live="polite">
        {{ hoverLine() }}
      </p>
    }
  `,
})
export class GraphComponent {
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #plugins = inject(PLUGINS_IN_TREE);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly canvas = viewChild.required<ElementRef<HTMLCanvasElement>>('canvas');

  protected readonly empty = signal(false);
  protected readonly hovered = signal<number | null>(null);
  protected readonly hoverLine = computed(() => {
    const place = this.hovered();
    const dot = place === null ? undefined : this.#model().dots[place];
    if (!dot) return 'Click an item to open it · drag to move · scroll to zoom';
    const links = `${dot.degree} ${dot.degree === 1 ? 'link' : 'links'}`;
    return [dot.label, fileKindLabel(dot.fileType), links, formatBytes(dot.size)].join(' · ');
  });

  readonly #model = signal(NO_GRAPH);
  readonly #turn = turns();
  #data: GraphData | undefined;
  #radii: readonly number[] = [];
  #positions: Float32Array = new Float32Array();
  #focus = new Focus(NO_GRAPH);
  #layout: Layout | undefined;
  #steps = 0;
  #view = ACTUAL_SIZE;
  #size = SIZE_UNKNOWN;
  /** From then on the view is the person's. */
  #userMoved = false;
  #frame = 0;
  protected press: Press | null = null;

  constructor() {
    effect(() => {
      this.#engine.tree();
      untracked(() => inBackground('Reading the graph', this.#load()));
    });
    const theme = inject(ThemeService);
    effect(() => {
      theme.mode();
      theme.installedTheme();
      this.#draw();
    });
    const sizes = new ResizeObserver(() => {
      this.#fitCanvas();
      this.#draw();
    });
    sizes.observe(this.#host);
    inject(DestroyRef).onDestroy(() => {
      sizes.disconnect();
      cancelAnimationFrame(this.#frame);
      this.#layout?.stop();
    });
  }

  async #load(): Promise<void> {
    const isNewest = this.#turn();
    const data = await this.#engine.graphData();
    // The tree is also read again when nothing changed that shows here.
    if (!isNewest() || sameValue(data, this.#data)) return;
    this.#data = data;
    this.empty.set(data.nodes.length === 0);
    this.hovered.set(null);
    this.endPress();
    const model = graphModel(data, (path) => this.#plugins.treeDecoration(path)?.color);
    this.#model.set(model);
    this.#radii = model.dots.map(({ radius }) => radius);
    this.#focus = new Focus(model);
    this.#fitCanvas();
    this.#positions = firstPositions(model.dots.length, this.#size);
    this.#layout?.stop();
    this.#layout = startLayout(model, this.#positions, this.#size, (news) => this.#onStep(news));
    this.#draw();
  }

  #onStep({ positions, settled }: LayoutNews): void {
    this.#positions = positions;
    this.#steps++;
    if (!this.#userMoved && (settled || this.#steps % FIT_EVERY === 0)) this.#fitToView();
    this.#draw();
  }

  #fitToView(): void {
    this.#view = fitted(this.#positions, this.#radii, this.#size);
  }

  #fitCanvas(): void {
    const { clientWidth, clientHeight } = this.#host;
    this.#size =
      clientWidth && clientHeight
        ? { width: Math.max(LEAST_SIZE.width, clientWidth), height: Math.max(LEAST_SIZE.height, clientHeight) }
        : SIZE_UNKNOWN;
    const canvas = this.canvas().nativeElement;
    const ratio = devicePixelRatio || 1;
    const [width, height] = [Math.round(this.#size.width * ratio), Math.round(this.#size.height * ratio)];
    if (canvas.width === width && canvas.height === height) return;
    Object.assign(canvas, { width, height });
    Object.assign(canvas.style, { width: `${this.#size.width}px`, height: `${this.#size.height}px` });
  }

  /** Once a frame at most, and again while something fades. */
  #draw(): void {
    this.#frame ||= requestAnimationFrame((now) => {
      this.#frame = 0;
      const context = this.canvas().nativeElement.getContext('2d');
      if (!context) return;
      const hovered = this.hovered();
      const isDone = this.#focus.advance(hovered, now);
      const scene = { model: this.#model(), positions: this.#positions, focus: this.#focus, view: this.#view, hovered };
      drawGraph(context, scene, this.#size);
      if (!isDone) this.#draw();
    });
  }

  protected hover(place: number | null): void {
    if (place === this.hovered()) return;
    this.hovered.set(place);
    this.#draw();
  }

  #dotAt(point: Point): number | null {
    return dotAt(this.#positions, this.#radii, toGraph(this.#view, point), this.#view.k);
  }

  protected onPointerDown(event: PointerEvent): void {
    if (event.button !== 0) return;
    const at = { x: event.offsetX, y: event.offsetY };
    this.canvas().nativeElement.setPointerCapture(event.pointerId);
    this.press = { dot: this.#dotAt(at), at, last: at, isClick: true };
  }

  protected onMove({ offsetX: x, offsetY: y }: PointerEvent): void {
    const { press } = this;
    if (!press) return this.hover(this.#dotAt({ x, y }));
    press.isClick &&= Math.hypot(x - press.at.x, y - press.at.y) <= CLICK_SLOP;
    if (press.isClick) return;
    this.#userMoved = true;
    if (press.dot !== null) this.#layout?.hold(press.dot, toGraph(this.#view, { x, y }));
    else this.#pan(x - press.last.x, y - press.last.y);
    press.last = { x, y };
  }

  protected onPointerUp(): void {
    const { press } = this;
    this.endPress();
    if (press?.isClick && press.dot !== null) this.#open(press.dot);
  }

  protected endPress(): void {
    if (this.press?.dot != null) this.#layout?.release(this.press.dot);
    this.press = null;
  }

  protected onWheel(event: WheelEvent): void {
    event.preventDefault();
    const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 0.05 : event.deltaMode ? 1 : 0.002;
    // A pinch on a trackpad comes as a wheel with the control key, in small steps.
    const steps = -event.deltaY * unit * (event.ctrlKey ? 10 : 1);
    this.#zoom({ x: event.offsetX, y: event.offsetY }, 2 ** steps);
  }

  protected onKey(event: KeyboardEvent): void {
    const { width, height } = this.#size;
    const centre = { x: width / 2, y: height / 2 };
    const hovered = this.hovered();
    if (event.key === 'Enter' && hovered !== null) this.#open(hovered);
    else if (event.key === '+' || event.key === '=') this.#zoom(centre, KEY_ZOOM);
    else if (event.key === '-') this.#zoom(centre, 1 / KEY_ZOOM);
    else if (event.key.startsWith('Arrow')) this.#goTowards(event.key, hovered, centre);
    else return;
    event.preventDefault();
  }

  #goTowards(key: string, from: number | null, centre: Point): void {
    const start = from === null ? toGraph(this.#view, centre) : this.#pointOf(from);
    const next = dotTowards(key, this.#positions, start);
    if (next === null) return;
    this.hover(next);
    // The dot that the keys have reached stays in sight.
    const { x, y } = this.#pointOf(next);
    const { x: left, y: top, k } = this.#view;
    const [shownX, shownY] = [left + x * k, top + y * k];
    const isInSight = shownX > 0 && shownX < this.#size.width && shownY > 0 && shownY < this.#size.height;
    if (isInSight) return;
    this.#userMoved = true;
    this.#pan(centre.x - shownX, centre.y - shownY);
  }

  #pointOf(place: number): Point {
    return { x: this.#positions[2 * place]!, y: this.#positions[2 * place + 1]! };
  }

  #pan(dx: number, dy: number): void {
    this.#view = { ...this.#view, x: this.#view.x + dx, y: this.#view.y + dy };
    this.#draw();
  }

  #zoom(at: Point, factor: number): void {
    this.#userMoved = true;
    this.#view = zoomedAt(this.#view, at, factor);
    this.#draw();
  }

  #open(place: number): void {
    void this.#ui.open(this.#model().dots[place]!.path);
  }
}
