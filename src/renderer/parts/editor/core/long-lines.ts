import { type Extension, type Range, StateEffect, StateField } from '@codemirror/state';
import {
  type BlockInfo,
  Decoration,
  type DecorationSet,
  EditorView,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from '@codemirror/view';

/** Lines shorter than this are laid out in no time. */
const LONG = 6000;
/** How much of a long line is drawn above and below what is on screen. Every key pays for it. */
const MARGIN_PX = 160;
/** Once less than this is left of it, all of it is drawn again. */
const NEAR_PX = 30;

class Gap extends WidgetType {
  readonly #height: number;

  constructor(height: number) {
    super();
    this.#height = height;
  }

  override eq(other: Gap): boolean {
    return other.#height === this.#height;
  }

  override get estimatedHeight(): number {
    return this.#height;
  }

  override toDOM(): HTMLElement {
    const gap = document.createElement('div');
    gap.className = 'cvl-line-gap';
    gap.style.height = `${this.#height}px`;
    return gap;
  }
}

const setGaps = StateEffect.define<readonly Range<Decoration>[]>();

const gaps = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(before, { effects, changes, newSelection }) {
    const replaced = effects.find((effect) => effect.is(setGaps));
    if (replaced) return Decoration.set([...replaced.value], true);
    if (!before.size) return before;
    const untouched = before.update({ filter: (from, to) => !changes.touchesRange(from, to) }).map(changes);
    const positions = newSelection.ranges.flatMap(({ anchor, head }) => [anchor, head]);
    // The cursor has to be drawn, wherever it goes.
    return untouched.update({ filter: (from, to) => !positions.some((position) => position > from && position < to) });
  },
  provide: (field) => EditorView.decorations.from(field),
});

/**
 * The browser lays out a paragraph as a whole for each key typed in it. While somebody types in a very long one, only
 * the part around the screen is in the page; the rest is room of the same height, which begins and ends where the
 * browser broke the line. Reading brings it all back, since scrolling lays out nothing.
 */
export const longLines: Extension = [
  gaps,
  ViewPlugin.define((view) => {
    const page = view.dom.ownerDocument;
    let width = 0;
    const measure = {
      key: 'long lines',
      read: plan,
      write(planned: readonly Range<Decoration>[] | null) {
        if (!planned) return;
        width = view.contentDOM.clientWidth;
        queueMicrotask(() => {
          if (view.dom.isConnected) view.dispatch({ effects: setGaps.of(planned) });
        });
      },
    };
    const scrolled = (): void => {
      if (view.state.field(gaps).size > 0) view.requestMeasure(measure);
    };
    page.addEventListener('scroll', scrolled, { capture: true, passive: true });
    return {
      update({ docChanged, geometryChanged, state }: ViewUpdate) {
        const drawn = state.field(gaps).size > 0;
        if (docChanged && !drawn && isLong(view)) view.requestMeasure(measure);
        if (geometryChanged && drawn && view.contentDOM.clientWidth !== width) measure.write([]);
      },
      destroy: () => page.removeEventListener('scroll', scrolled, { capture: true }),
    };
  }),
];

const isLong = (view: EditorView): boolean => view.viewportLineBlocks.some(({ length }) => length > LONG);

/** The gaps that the page should have; null when they are right. */
function plan(view: EditorView): readonly Range<Decoration>[] | null {
  const pane = view.scrollDOM.getBoundingClientRect();
  const top = Math.max(0, pane.top);
  const bottom = Math.min(view.dom.ownerDocument.defaultView?.innerHeight ?? pane.bottom, pane.bottom);
  if (view.state.field(gaps).size > 0) {
    const isNear = (gap: Element): boolean => {
      const box = gap.getBoundingClientRect();
      return box.bottom > top - NEAR_PX && box.top < bottom + NEAR_PX;
    };
    return [...view.contentDOM.querySelectorAll('.cvl-line-gap')].some(isNear) ? [] : null;
  }
  const planned = view.viewportLineBlocks
    .filter(({ length }) => length > LONG)
    .flatMap((line) => gapsIn(view, line, top - MARGIN_PX, bottom + MARGIN_PX));
  return planned.length ? planned : null;
}

function gapsIn(view: EditorView, line: BlockInfo, top: number, bottom: number): readonly Range<Decoration>[] {
  const left = view.contentDOM.getBoundingClientRect().left;
  const rowAt = (y: number): number => view.posAtCoords({ x: left, y }, false);
  const topOf = (position: number): number => view.coordsAtPos(position, 1)?.top ?? 0;
  const row = view.defaultLineHeight;
  const positions = view.state.selection.ranges.flatMap(({ anchor, head }) => [anchor, head]);
  const gap = (from: number, to: number, height: number): readonly Range<Decoration>[] => {
    const rows = Math.round(height / row);
    if (rows * row < MARGIN_PX || positions.some((position) => position > from && position < to)) return [];
    return [Decoration.replace({ widget: new Gap(rows * row) }).range(from, to)];
  };
  const start = view.documentTop + line.top;
  const first = start < top ? rowAt(top) : line.from;
  const last = start + line.height > bottom ? rowAt(bottom) : line.to;
  return [
    ...gap(line.from, first, topOf(first) - topOf(line.from)),
    // The end may not be drawn, but the line's height is known.
    ...gap(last, line.to, start + line.height - topOf(last)),
  ];
}
