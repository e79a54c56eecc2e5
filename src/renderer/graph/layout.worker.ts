// Finds places for the dots beside the window, which thousands of them would hold up.
import {
  forceCenter,
  forceCollide,
  forceLink,
  forceManyBody,
  forceSimulation,
  forceX,
  forceY,
  type Simulation,
  type SimulationNodeDatum,
} from 'd3-force';
import type { LayoutNews, LayoutRequest } from './layout.ts';

interface Body extends SimulationNodeDatum {
  radius: number;
}

const DRAG_HEAT = 0.3;

let bodies: Body[] = [];
let simulation: Simulation<Body, undefined> | undefined;

function tell(settled: boolean): void {
  const positions = new Float32Array(bodies.flatMap(({ x = 0, y = 0 }) => [x, y]));
  const news: LayoutNews = { positions, settled };
  postMessage(news, { transfer: [positions.buffer] });
}

function begin({ positions, radii, links, centre }: Extract<LayoutRequest, { type: 'begin' }>): void {
  bodies = radii.map((radius, place) => ({ radius, x: positions[2 * place]!, y: positions[2 * place + 1]! }));
  simulation = forceSimulation(bodies)
    .force('charge', forceManyBody().strength(-260).distanceMax(420))
    .force(
      'links',
      forceLink(links.map(([source, target]) => ({ source, target })))
        .distance(110)
        .strength(0.2),
    )
    .force('centre', forceCenter(centre.x, centre.y))
    .force('x', forceX(centre.x).strength(0.05))
    .force('y', forceY(centre.y).strength(0.05))
    .force(
      'apart',
      forceCollide<Body>(({ radius }) => radius + 6),
    )
    .on('tick', () => tell(false))
    .on('end', () => tell(true));
}

addEventListener('message', ({ data }: MessageEvent<LayoutRequest>) => {
  if (data.type === 'begin') return begin(data);
  const body = bodies[data.place];
  if (!body) return;
  if (data.type === 'release') {
    simulation?.alphaTarget(0);
    body.fx = body.fy = null;
  } else {
    if (typeof body.fx !== 'number') simulation?.alphaTarget(DRAG_HEAT).restart();
    [body.fx, body.fy] = [data.x, data.y];
  }
});
