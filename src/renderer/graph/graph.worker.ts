// Arranges the dots and draws them beside the window, which thousands of them would hold up.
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
import { beginDrawing, drawDots, drawLinks, PLAIN, type Shapes, sightOf } from './draw-shapes.ts';
import type { GraphPicture, GraphRequest } from './graph-worker.ts';

interface Body extends SimulationNodeDatum {
  radius: number;
}
type Requested<Type extends GraphRequest['type']> = Extract<GraphRequest, { type: Type }>;

const DRAG_HEAT = 0.3;

const canvas = new OffscreenCanvas(1, 1);
let bodies: Body[] = [];
let simulation: Simulation<Body, undefined> | undefined;
let shapes: Shapes = { positions: new Float32Array(), radii: [], links: [] };
let look: Requested<'look'> | undefined;
let colours: Requested<'colours'> | undefined;
let drawing: ReturnType<typeof setTimeout> | undefined;
let [steps, settled] = [0, false];

function begin({ positions, radii, links, centre }: Requested<'begin'>): void {
  bodies = radii.map((radius, place) => ({ radius, x: positions[2 * place]!, y: positions[2 * place + 1]! }));
  shapes = { positions, radii, links };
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
    .on('tick', () => {
      steps++;
      settled = false;
      moved();
    })
    .on('end', () => {
      settled = true;
      moved();
    });
}

function moved(): void {
  shapes = { ...shapes, positions: new Float32Array(bodies.flatMap(({ x = 0, y = 0 }) => [x, y])) };
  drawSoon();
}

/** After the requests that have come meanwhile. */
function drawSoon(): void {
  drawing ??= setTimeout(draw);
}

function draw(): void {
  drawing = undefined;
  if (!look || !colours) return;
  const { size, ratio, view } = look;
  [canvas.width, canvas.height] = [Math.round(size.width * ratio), Math.round(size.height * ratio)];
  const context = canvas.getContext('2d')!;
  beginDrawing(context, ratio, view);
  context.strokeStyle = colours.links;
  drawLinks(context, shapes, [...shapes.links.keys()], view.k);

  context.globalAlpha = PLAIN;
  const isInSight = sightOf(shapes.positions, view, size);
  const seen = [...shapes.radii.keys()].filter((place) => isInSight(place, shapes.radii[place]!));
  const { dots } = colours;
  for (const [colour, places] of Map.groupBy(seen, (place) => dots[place]!)) {
    context.fillStyle = colour;
    drawDots(context, shapes, places);
  }
  context.globalAlpha = 1;
  const bitmap = canvas.transferToImageBitmap();
  const picture: GraphPicture = { bitmap, view, positions: shapes.positions, steps, settled };
  postMessage(picture, { transfer: [bitmap] });
}

function hold({ place, x, y }: Requested<'hold'>): void {
  const body = bodies[place];
  if (!body) return;
  if (typeof body.fx !== 'number') simulation?.alphaTarget(DRAG_HEAT).restart();
  [body.fx, body.fy] = [x, y];
}

function release({ place }: Requested<'release'>): void {
  simulation?.alphaTarget(0);
  const body = bodies[place];
  if (body) body.fx = body.fy = null;
}

addEventListener('message', ({ data }: MessageEvent<GraphRequest>) => {
  if (data.type === 'begin') begin(data);
  else if (data.type === 'hold') hold(data);
  else if (data.type === 'release') release(data);
  else {
    if (data.type === 'look') look = data;
    else colours = data;
    drawSoon();
  }
});
