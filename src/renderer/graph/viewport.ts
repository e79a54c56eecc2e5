// How the graph's own units lie on the screen. Positions are lists of x and y in turn, as the layout sends them.

export interface Viewport {
  x: number;
  y: number;
  /** Pixels for each unit. */
  k: number;
}
export interface Size {
  width: number;
  height: number;
}
export interface Point {
  x: number;
  y: number;
}

export const ACTUAL_SIZE: Viewport = { x: 0, y: 0, k: 1 };
const [LEAST_ZOOM, MOST_ZOOM] = [0.2, 4];
const MARGIN = 40;
const SLOP = 4;

export const toGraph = ({ x, y, k }: Viewport, point: Point): Point => ({ x: (point.x - x) / k, y: (point.y - y) / k });

/** Zooms by a factor while the given point stays where it is. */
export function zoomedAt(view: Viewport, point: Point, factor: number): Viewport {
  const k = Math.min(MOST_ZOOM, Math.max(LEAST_ZOOM, view.k * factor));
  const fixed = toGraph(view, point);
  return { x: point.x - fixed.x * k, y: point.y - fixed.y * k, k };
}

/** Shows all dots, in their actual size at most. */
export function fitted(positions: Float32Array, radii: readonly number[], { width, height }: Size): Viewport {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [place, radius] of radii.entries()) {
    const [x, y] = [positions[2 * place]!, positions[2 * place + 1]!];
    left = Math.min(left, x - radius);
    right = Math.max(right, x + radius);
    top = Math.min(top, y - radius);
    bottom = Math.max(bottom, y + radius);
  }
  if (left === Infinity) return ACTUAL_SIZE;
  const fit = Math.min(1, width / (right - left + 2 * MARGIN), height / (bottom - top + 2 * MARGIN));
  const k = Math.max(LEAST_ZOOM, fit);
  return { x: width / 2 - (k * (left + right)) / 2, y: height / 2 - (k * (top + bottom)) / 2, k };
}

/** The first dot at a point of the graph, also when it is missed by a few pixels. */
export function dotAt(positions: Float32Array, radii: readonly number[], { x, y }: Point, k: number): number | null {
  const found = radii.findIndex(
    (radius, place) => Math.hypot(positions[2 * place]! - x, positions[2 * place + 1]! - y) <= radius + SLOP / k,
  );
  return found < 0 ? null : found;
}

const DIRECTIONS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

/** The dot to which an arrow key leads: near, and more ahead than aside. */
export function dotTowards(key: string, positions: Float32Array, from: Point): number | null {
  const direction = DIRECTIONS[key];
  if (!direction) return null;
  let [nearest, least] = [null as number | null, Infinity];
  for (let place = 0; place < positions.length / 2; place++) {
    const [dx, dy] = [positions[2 * place]! - from.x, positions[2 * place + 1]! - from.y];
    const ahead = dx * direction.x + dy * direction.y;
    const aside = Math.abs(dx * direction.y) + Math.abs(dy * direction.x);
    if (ahead > 0.5 && aside <= 1.5 * ahead && ahead + 2 * aside < least) [nearest, least] = [place, ahead + 2 * aside];
  }
  return nearest;
}
