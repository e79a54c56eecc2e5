import { afterRenderEffect, Component, computed, ElementRef, inject, input, output, signal } from '@angular/core';
import { isPagePath, nameAt, pageBasename } from '@corvelane/protocol';
import { EditorWorkspaceService } from '../app/panes/editor-workspace-service.ts';
import type { EditorIsland } from '../app/panes/panes.ts';
import { type PairOfPanes, separatorValues, weightForShift } from './pair-of-panes.ts';

const KEY_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -24, ArrowRight: 24 };

interface Drag {
  readonly pointerId: number;
  readonly x: number;
  readonly pair: PairOfPanes;
}

/** The edge between two panes, which stands between their frames. The layout is stored once a drag has ended. */
@Component({
  selector: 'cvl-pane-edge',
  host: {
    class: 'cvl-divider',
    role: 'separator',
    tabindex: '0',
    'aria-orientation': 'vertical',
    '[attr.aria-label]': 'label()',
    '[attr.aria-valuenow]': 'values().now',
    '[attr.aria-valuemin]': 'values().min',
    '[attr.aria-valuemax]': 'values().max',
    '[attr.aria-valuetext]': 'values().text',
    '(pointerdown)': 'start($event)',
    '(pointermove)': 'follow($event)',
    '(pointerup)': 'finish($event)',
    '(lostpointercapture)': 'cancel($event)',
    '(keydown)': 'step($event)',
  },
  template: '',
})
export class PaneEdge {
  readonly left = input.required<EditorIsland>();
  readonly right = input.required<EditorIsland>();
  /** The weight that the left pane gains and the right one loses while the edge is dragged. */
  readonly pulled = output<number>();

  readonly #workspace = inject(EditorWorkspaceService);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  readonly #widths = signal({ leftWidth: 0, rightWidth: 0 });
  #drag: Drag | null = null;

  readonly #names = computed(
    () => [this.left(), this.right()].map(({ activePath }) => nameOf(activePath)) as [string, string],
  );
  protected readonly label = computed(() => `Resize ${this.#names().join(' and ')} panes`);
  protected readonly values = computed(() =>
    separatorValues({ ...this.#widths(), ...this.#weights() }, ...this.#names()),
  );
  readonly #weights = computed(() => ({ leftWeight: this.left().weight, rightWeight: this.right().weight }));

  constructor() {
    afterRenderEffect((onCleanup) => {
      // Other panes may have come between, or gone.
      this.left();
      this.right();
      const observer = new ResizeObserver(() => this.#widths.set(this.#measure()));
      for (const frame of this.#frames()) observer.observe(frame);
      onCleanup(() => observer.disconnect());
    });
  }

  protected start(event: PointerEvent): void {
    const pair = this.#pair();
    if (event.button !== 0 || !pair) return;
    event.preventDefault();
    this.#host.setPointerCapture(event.pointerId);
    this.#drag = { pointerId: event.pointerId, x: event.clientX, pair };
  }

  protected follow(event: PointerEvent): void {
    if (event.pointerId !== this.#drag?.pointerId) return;
    event.preventDefault();
    this.pulled.emit(weightForShift(this.#drag.pair, event.clientX - this.#drag.x));
  }

  protected finish(event: PointerEvent): void {
    if (event.pointerId !== this.#drag?.pointerId) return;
    const { pair, x } = this.#drag;
    this.cancel(event);
    this.#resize(weightForShift(pair, event.clientX - x));
  }

  protected cancel(event: PointerEvent): void {
    if (event.pointerId !== this.#drag?.pointerId) return;
    this.#drag = null;
    this.pulled.emit(0);
  }

  protected step(event: KeyboardEvent): void {
    const shift = KEY_STEPS[event.key];
    const pair = this.#pair();
    if (shift === undefined || !pair) return;
    event.preventDefault();
    this.#resize(weightForShift(pair, shift));
  }

  #resize(weight: number): void {
    if (weight !== 0) this.#workspace.resize(this.left().id, this.right().id, weight);
  }

  #frames(): Element[] {
    return [this.#host.previousElementSibling, this.#host.nextElementSibling].filter((frame) => frame !== null);
  }

  #measure(): { leftWidth: number; rightWidth: number } {
    const [leftWidth = 0, rightWidth = 0] = this.#frames().map((frame) => frame.getBoundingClientRect().width);
    return { leftWidth, rightWidth };
  }

  /** Null while the panes are not drawn. */
  #pair(): PairOfPanes | null {
    const widths = this.#measure();
    return widths.leftWidth > 0 && widths.rightWidth > 0 ? { ...widths, ...this.#weights() } : null;
  }
}

const nameOf = (path: string): string => (isPagePath(path) ? pageBasename(path) : nameAt(path));
