import type { GraphLink } from './graph-model.ts';
import { type Size, toGraph, type Viewport } from './viewport.ts';

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/** Where everything is, and how large. */
export interface Shapes {
  positions: Float32Array;
  radii: readonly number[];
  links: readonly GraphLink[];
}

/** Longer paths take the browser more time than several short ones. */
const PATH_LENGTH = 256;
/** Of a dot that nobody points at. */
export const PLAIN = 0.8;

/** Clears the canvas and turns to the graph's own units. */
export function beginDrawing(context: Context, ratio: number, { x, y, k }: Viewport): void {
  const { width, height } = context.canvas;
  context.setTransform(1, 0, 0, 1, 0, 0);
  context.clearRect(0, 0, width, height);
  context.setTransform(ratio * k, 0, 0, ratio * k, ratio * x, ratio * y);
}

/** Whether a dot can be seen, with what reaches past its centre. */
export function sightOf(positions: Float32Array, view: Viewport, { width, height }: Size) {
  const [start, end] = [toGraph(view, { x: 0, y: 0 }), toGraph(view, { x: width, y: height })];
  return (place: number, reach: number): boolean => {
    const [x, y] = [positions[2 * place]!, positions[2 * place + 1]!];
    return x > start.x - reach && x < end.x + reach && y > start.y - reach && y < end.y + reach;
  };
}

function inPieces(places: readonly number[], draw: (place: number) => void, end: () => void, context: Context): void {
  for (let first = 0; first < places.length; first += PATH_LENGTH) {
    context.beginPath();
    for (const place of places.slice(first, first + PATH_LENGTH)) draw(place);
    end();
  }
}

/** Lines as wide as a pixel, whatever the zoom. */
export function drawLinks(context: Context, { positions, links }: Shapes, places: readonly number[], k: number): void {
  context.lineWidth = 1 / k;
  const line = (place: number): void => {
    const [from, to] = links[place]!;
    context.moveTo(positions[2 * from]!, positions[2 * from + 1]!);
    context.lineTo(positions[2 * to]!, positions[2 * to + 1]!);
  };
  inPieces(places, line, () => context.stroke(), context);
}

export function drawDots(context: Context, { positions, radii }: Shapes, places: readonly number[]): void {
  const circle = (place: number): void => {
    const [x, y, radius] = [positions[2 * place]!, positions[2 * place + 1]!, radii[place]!];
    context.moveTo(x + radius, y);
    context.arc(x, y, radius, 0, 2 * Math.PI);
  };
  inPieces(places, circle, () => context.fill(), context);
}
