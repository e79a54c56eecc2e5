import type { GraphModel } from './graph-model.ts';
import type { Point, Size } from './viewport.ts';

export type LayoutRequest =
  | { type: 'begin'; positions: Float32Array; radii: number[]; links: GraphModel['links']; centre: Point }
  | { type: 'hold'; place: number; x: number; y: number }
  | { type: 'release'; place: number };

export interface LayoutNews {
  positions: Float32Array;
  /** The dots have come to rest. */
  settled: boolean;
}

export interface Layout {
  /** Keeps a dot at a point, around which the others arrange themselves. */
  hold(place: number, point: Point): void;
  release(place: number): void;
  stop(): void;
}

/** On a circle, from which the dots find their places. */
export function firstPositions(count: number, { width, height }: Size): Float32Array {
  const radius = 0.3 * Math.min(width, height);
  const angles = Array.from({ length: count }, (_, place) => (place / count) * 2 * Math.PI);
  return new Float32Array(
    angles.flatMap((angle) => [width / 2 + radius * Math.cos(angle), height / 2 + radius * Math.sin(angle)]),
  );
}

/** Arranges the graph step by step, and tells of each. */
export function startLayout(
  { dots, links }: GraphModel,
  positions: Float32Array,
  { width, height }: Size,
  moved: (news: LayoutNews) => void,
): Layout {
  const worker = new Worker(new URL('./layout.worker.ts', import.meta.url), { type: 'module' });
  const ask = (request: LayoutRequest): void => worker.postMessage(request);
  worker.addEventListener('message', ({ data }: MessageEvent<LayoutNews>) => moved(data));
  ask({
    type: 'begin',
    positions,
    radii: dots.map(({ radius }) => radius),
    links,
    centre: { x: width / 2, y: height / 2 },
  });
  return {
    hold: (place, { x, y }) => ask({ type: 'hold', place, x, y }),
    release: (place) => ask({ type: 'release', place }),
    stop: () => worker.terminate(),
  };
}
