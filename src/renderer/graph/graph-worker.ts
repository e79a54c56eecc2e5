import type { GraphModel } from './graph-model.ts';
import type { Point, Size, Viewport } from './viewport.ts';

export type GraphRequest =
  | { type: 'begin'; positions: Float32Array; radii: number[]; links: GraphModel['links']; centre: Point }
  | { type: 'colours'; dots: readonly string[]; links: string }
  | { type: 'look'; view: Viewport; size: Size; ratio: number }
  /** Keeps a dot at a point, around which the others arrange themselves. */
  | { type: 'hold'; place: number; x: number; y: number }
  | { type: 'release'; place: number };

/** All dots and links as they were at one moment and in one view. */
export interface GraphPicture {
  bitmap: ImageBitmap;
  view: Viewport;
  positions: Float32Array;
  /** How often the dots have moved. */
  steps: number;
  /** They have come to rest. */
  settled: boolean;
}

export interface GraphWorker {
  ask(request: GraphRequest): void;
  stop(): void;
}

/** On a circle, from which the dots find their places. */
function firstPositions(count: number, { width, height }: Size): Float32Array {
  const radius = 0.3 * Math.min(width, height);
  const angles = Array.from({ length: count }, (_, place) => (place / count) * 2 * Math.PI);
  return new Float32Array(
    angles.flatMap((angle) => [width / 2 + radius * Math.cos(angle), height / 2 + radius * Math.sin(angle)]),
  );
}

/** Arranges the graph step by step, and sends a picture of each. */
export function startGraphWorker(
  { dots, links }: GraphModel,
  size: Size,
  onPicture: (picture: GraphPicture) => void,
): GraphWorker {
  const worker = new Worker(new URL('./graph.worker.ts', import.meta.url), { type: 'module' });
  const ask = (request: GraphRequest): void => worker.postMessage(request);
  worker.addEventListener('message', ({ data }: MessageEvent<GraphPicture>) => onPicture(data));
  ask({
    type: 'begin',
    positions: firstPositions(dots.length, size),
    radii: dots.map(({ radius }) => radius),
    links,
    centre: { x: size.width / 2, y: size.height / 2 },
  });
  return { ask, stop: () => worker.terminate() };
}
