import { Focus, opacityOf } from './focus.ts';
import type { GraphDot, GraphModel } from './graph-model.ts';
import { type Size, toGraph, type Viewport } from './viewport.ts';

export interface Scene {
  model: GraphModel;
  positions: Float32Array;
  focus: Focus;
  view: Viewport;
  hovered: number | null;
}

/** Strokes and fills of one look are drawn together, and looks that differ by less than the eye sees are one. */
const SHADES = 24;
/** Longer paths take the browser more time than several short ones. */
const PATH_LENGTH = 256;
const LABEL = { size: 11, below: 13 };
const PLAIN = 0.8;

class Theme {
  readonly #style = getComputedStyle(document.documentElement);
  readonly #tints = new Map<string, string>();
  readonly font = this.value('--cvl-font-text', 'sans-serif');
  readonly border = this.value('--border', '#e2e2e4');
  readonly text = this.value('--foreground', '#222');
  readonly page = this.value('--primary', '#1b7c47');
  readonly file = this.value('--muted-foreground', '#888');

  value(name: string, otherwise: string): string {
    return this.#style.getPropertyValue(name).trim() || otherwise;
  }

  colourOf({ tint, fileType }: GraphDot): string {
    if (!tint) return fileType ? this.file : this.page;
    const known = this.#tints.get(tint);
    if (known) return known;
    const variable = /^var\((--[\w-]+)\)$/.exec(tint)?.[1];
    const colour = variable ? this.value(variable, this.file) : tint;
    this.#tints.set(tint, colour);
    return colour;
  }
}

export function drawGraph(context: CanvasRenderingContext2D, scene: Scene, { width, height }: Size): void {
  const { view } = scene;
  const ratio = devicePixelRatio || 1;
  const theme = new Theme();
  context.setTransform(ratio, 0, 0, ratio, 0, 0);
  context.clearRect(0, 0, width, height);
  context.translate(view.x, view.y);
  context.scale(view.k, view.k);
  const [start, end] = [toGraph(view, { x: 0, y: 0 }), toGraph(view, { x: width, y: height })];
  const isInSight = (place: number, reach: number): boolean => {
    const [x, y] = [scene.positions[2 * place]!, scene.positions[2 * place + 1]!];
    return x > start.x - reach && x < end.x + reach && y > start.y - reach && y < end.y + reach;
  };
  drawLinks(context, scene, theme);
  drawDots(context, scene, theme, isInSight);
  drawLabels(context, scene, theme, isInSight);
  context.globalAlpha = 1;
}

const shadeOf = (opacity: number): number => Math.round(opacity * SHADES) / SHADES;

function grouped<Key>(count: number, keyOf: (place: number) => Key | null): Map<Key, number[]> {
  const groups = new Map<Key, number[]>();
  for (let place = 0; place < count; place++) {
    const key = keyOf(place);
    if (key === null) continue;
    const group = groups.get(key);
    if (group) group.push(place);
    else groups.set(key, [place]);
  }
  return groups;
}

function drawLinks(
  context: CanvasRenderingContext2D,
  { model, positions, focus, view }: Scene,
  { border }: Theme,
): void {
  context.strokeStyle = border;
  context.lineWidth = 1 / view.k;
  const byShade = grouped(model.links.length, (place) => shadeOf(opacityOf(focus.links[place]!)));
  for (const [shade, links] of byShade) {
    context.globalAlpha = shade;
    for (let first = 0; first < links.length; first += PATH_LENGTH) {
      context.beginPath();
      for (const place of links.slice(first, first + PATH_LENGTH)) {
        const [from, to] = model.links[place]!;
        context.moveTo(positions[2 * from]!, positions[2 * from + 1]!);
        context.lineTo(positions[2 * to]!, positions[2 * to + 1]!);
      }
      context.stroke();
    }
  }
}

type InSight = (place: number, reach: number) => boolean;

function drawDots(context: CanvasRenderingContext2D, scene: Scene, theme: Theme, isInSight: InSight): void {
  const { model, positions, focus, hovered } = scene;
  const looks = grouped(model.dots.length, (place) => {
    if (!isInSight(place, model.dots[place]!.radius)) return null;
    const opacity = opacityOf(focus.dots[place]!) * (place === hovered ? 1 : PLAIN);
    return `${shadeOf(opacity)} ${theme.colourOf(model.dots[place]!)}`;
  });
  for (const [look, dots] of looks) {
    const space = look.indexOf(' ');
    context.globalAlpha = Number(look.slice(0, space));
    context.fillStyle = look.slice(space + 1);
    for (let first = 0; first < dots.length; first += PATH_LENGTH) {
      context.beginPath();
      for (const place of dots.slice(first, first + PATH_LENGTH)) {
        const [x, y, { radius }] = [positions[2 * place]!, positions[2 * place + 1]!, model.dots[place]!];
        context.moveTo(x + radius, y);
        context.arc(x, y, radius, 0, 2 * Math.PI);
      }
      context.fill();
    }
  }
}

/** Names show from a certain size on; those around the dot that is pointed at always do, as large as on the screen. */
function drawLabels(context: CanvasRenderingContext2D, scene: Scene, theme: Theme, isInSight: InSight): void {
  const { model, positions, focus, hovered, view } = scene;
  const visible = Math.min(1, Math.max(0, (view.k - 0.45) / 0.35));
  const near = hovered === null ? null : model.neighbours[hovered]!;
  context.textAlign = 'center';
  context.fillStyle = theme.text;
  const draw = (place: number, scale: number, opacity: number): void => {
    const { label, radius } = model.dots[place]!;
    context.globalAlpha = opacity;
    context.fillText(label, positions[2 * place]!, positions[2 * place + 1]! + radius + LABEL.below * scale);
  };
  const isNear = (place: number): boolean => place === hovered || Boolean(near?.has(place));

  if (visible) {
    context.font = `${LABEL.size}px ${theme.font}`;
    for (let place = 0; place < model.dots.length; place++) {
      if (isInSight(place, 100) && !isNear(place)) draw(place, 1, visible * opacityOf(focus.dots[place]!));
    }
  }
  if (near) {
    const scale = Math.max(1, 1 / view.k);
    context.font = `${LABEL.size * scale}px ${theme.font}`;
    for (const place of [...near, hovered!]) draw(place, scale, 1);
  }
}
