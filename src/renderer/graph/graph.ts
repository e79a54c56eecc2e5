import {
  afterNextRender,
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
import { type GraphData, sameValue } from '@corvelane/protocol';
import { formatBytes } from '@corvelane/protocol/util/amounts';
import { liveRead } from '../app/engine/live-read.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { ThemeService } from '../app/theme/theme-service.ts';
import { PLUGINS_IN_TREE } from '../parts/files/plugins-in-tree.ts';
import { counted } from '../ui/format/counted.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { fileKindLabel } from '../ui/format/files.ts';
import { Icon } from '../ui/icons/icon.ts';
import { graphModel, NO_GRAPH } from './graph-model.ts';
import { GraphStage } from './graph-stage.ts';
import type { Point } from './viewport.ts';

const CLICK_SLOP = 4;
const KEY_ZOOM = 1.25;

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
  host: { class: 'relative' },
  template: `
    <h1 class="sr-only">Graph</h1>
    <canvas
      #canvas
      class="absolute inset-0 touch-none -outline-offset-3"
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
  private readonly canvas = viewChild.required<ElementRef<HTMLCanvasElement>>('canvas');

  readonly #stage = signal<GraphStage | null>(null);
  readonly #model = signal(NO_GRAPH);
  #data: GraphData | undefined;
  protected press: Press | null = null;
  protected readonly empty = signal(false);
  protected readonly hovered = signal<number | null>(null);
  protected readonly hoverLine = computed(() => {
    const place = this.hovered();
    const dot = place === null ? undefined : this.#model().dots[place];
    if (!dot) return 'Click an item to open it · drag to move · scroll to zoom';
    return [dot.label, fileKindLabel(dot.fileType), counted(dot.degree, 'link'), formatBytes(dot.size)].join(' · ');
  });

  constructor() {
    const theme = inject(ThemeService);
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const resize = (): void => this.#stage()?.resize({ width: host.clientWidth, height: host.clientHeight });
    const sizes = new ResizeObserver(resize);
    afterNextRender(() => {
      this.#stage.set(new GraphStage(this.canvas().nativeElement));
      resize();
      sizes.observe(host);
    });
    inject(DestroyRef).onDestroy(() => {
      sizes.disconnect();
      this.#stage()?.stop();
    });
    const data = liveRead(() => this.#engine.graphData(), ['tree.changed']);
    effect(() => {
      const read = data();
      if (read) untracked(() => this.#show(read));
    });
    effect(() => {
      const [stage, model] = [this.#stage(), this.#model()];
      if (stage && model !== NO_GRAPH) stage.show(model);
    });
    effect(() => {
      theme.mode();
      theme.installedTheme();
      untracked(this.#stage)?.recolour();
    });
  }

  #show(data: GraphData): void {
    // It is also read again when nothing changed that shows here.
    if (sameValue(data, this.#data)) return;
    this.#data = data;
    this.endPress();
    this.hovered.set(null);
    this.empty.set(data.nodes.length === 0);
    this.#model.set(graphModel(data, (path) => this.#plugins.treeDecoration(path)?.color));
  }

  protected hover(place: number | null): void {
    if (place === this.hovered()) return;
    this.hovered.set(place);
    this.#stage()?.hover(place);
  }

  protected onPointerDown(event: PointerEvent): void {
    if (event.button !== 0) return;
    const at = { x: event.offsetX, y: event.offsetY };
    this.canvas().nativeElement.setPointerCapture(event.pointerId);
    this.press = { dot: this.#stage()?.dotAt(at) ?? null, at, last: at, isClick: true };
  }

  protected onMove({ offsetX: x, offsetY: y }: PointerEvent): void {
    const [stage, press] = [this.#stage(), this.press];
    if (!stage) return;
    if (!press) return this.hover(stage.dotAt({ x, y }));
    press.isClick &&= Math.hypot(x - press.at.x, y - press.at.y) <= CLICK_SLOP;
    if (press.isClick) return;
    if (press.dot !== null) stage.hold(press.dot, { x, y });
    else stage.pan(x - press.last.x, y - press.last.y);
    press.last = { x, y };
  }

  protected onPointerUp(): void {
    const { press } = this;
    this.endPress();
    if (press?.isClick && press.dot !== null) this.#open(press.dot);
  }

  protected endPress(): void {
    if (this.press?.dot != null) this.#stage()?.release(this.press.dot);
    this.press = null;
  }

  protected onWheel(event: WheelEvent): void {
    event.preventDefault();
    const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 0.05 : event.deltaMode ? 1 : 0.002;
    // A pinch on a trackpad comes as a wheel with the control key, in small steps.
    const steps = -event.deltaY * unit * (event.ctrlKey ? 10 : 1);
    this.#stage()?.zoom(2 ** steps, { x: event.offsetX, y: event.offsetY });
  }

  protected onKey(event: KeyboardEvent): void {
    const [stage, hovered] = [this.#stage(), this.hovered()];
    if (event.key === 'Enter' && hovered !== null) this.#open(hovered);
    else if (event.key === '+' || event.key === '=') stage?.zoom(KEY_ZOOM);
    else if (event.key === '-') stage?.zoom(1 / KEY_ZOOM);
    else if (event.key.startsWith('Arrow')) this.hover(stage?.dotTowards(event.key) ?? hovered);
    else return;
    event.preventDefault();
  }

  #open(place: number): void {
    void this.#ui.open(this.#model().dots[place]!.path);
  }
}
