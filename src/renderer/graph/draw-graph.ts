import { beginDrawing, drawDots, drawLinks, PLAIN, type Shapes, sightOf } from './draw-shapes.ts';
import { type Focus, opacityOf } from './focus.ts';
import type { GraphColours } from './graph-colours.ts';
import type { GraphModel } from './graph-model.ts';
import type { Size, Viewport } from './viewport.ts';

export interface Scene {
  model: GraphModel;
  colours: GraphColours;
  shapes: Shapes;
  focus: Focus;
  view: Viewport;
  size: Size;
  ratio: number;
  hovered: number | null;
}

/** Something drawn earlier, which is moved and scaled until it is drawn for the view of now. */
export interface Layer {
  image: CanvasImageSource;
  view: Viewport;
}

export interface Layers {
  /** All dots and links. */
  picture: Layer | undefined;
  /** The same, earlier and from further away, for what the picture does not reach yet. */
  overview: Layer | undefined;
  names: Layer | undefined;
}

const LABEL = { size: 11, below: 13, reach: 100 };
/** As opaque as wanted, over what is there already. */
const over = (wanted: number, there: number): number => Math.max(0, (wanted - there) / (1 - there));

/** Lays what stands out over the pictures of all dots and all names. */
export function drawGraph(context: CanvasRenderingContext2D, scene: Scene, layers: Layers): void {
  const { view, ratio, size, shapes, focus, colours, hovered } = scene;
  beginDrawing(context, ratio, view);
  const common = opacityOf(focus.least);
  context.globalAlpha = common;
  drawLayers(context, layers, size);

  context.strokeStyle = colours.links;
  const links = focus.standingOut(focus.links);
  for (const [value, places] of Map.groupBy(links, (place) => focus.links[place]!)) {
    context.globalAlpha = over(opacityOf(value), common);
    drawLinks(context, shapes, places, view.k);
  }
  const dots = new Set(focus.standingOut(focus.dots));
  if (hovered !== null) dots.add(hovered);
  for (const place of dots) {
    const wanted = opacityOf(focus.dots[place]!) * (place === hovered ? 1 : PLAIN);
    context.globalAlpha = over(wanted, common * PLAIN);
    context.fillStyle = colours.dots[place]!;
    drawDots(context, shapes, [place]);
  }
  if (hovered !== null)
    drawNames(context, scene, [...scene.model.neighbours[hovered]!, hovered], Math.max(1, 1 / view.k));
}

function drawLayers(context: CanvasRenderingContext2D, { picture, overview, names }: Layers, size: Size): void {
  const placeOf = ({ view: { x, y, k } }: Layer) => [-x / k, -y / k, size.width / k, size.height / k] as const;
  for (const layer of [picture, names]) if (layer) context.drawImage(layer.image, ...placeOf(layer));
  if (!picture || !overview || picture.image === overview.image) return;
  context.save();
  context.beginPath();
  context.rect(...placeOf(overview));
  context.rect(...placeOf(picture));
  context.clip('evenodd');
  context.drawImage(overview.image, ...placeOf(overview));
  context.restore();
}

/** Names fade in as the graph is enlarged. */
const nameOpacity = ({ k }: Viewport): number => Math.min(1, Math.max(0, (k - 0.45) / 0.35));

export function namesInSight({ shapes, view, size }: Scene): number[] {
  if (!nameOpacity(view)) return [];
  const isInSight = sightOf(shapes.positions, view, size);
  return [...shapes.radii.keys()].filter((place) => isInSight(place, LABEL.reach));
}

/** Draws the names of all that is in sight, for a layer of their own: thousands of them take their time. */
export function drawNamesLayer(canvas: OffscreenCanvas, scene: Scene, places: readonly number[]): void {
  const { size, ratio, view } = scene;
  [canvas.width, canvas.height] = [Math.round(size.width * ratio), Math.round(size.height * ratio)];
  const context = canvas.getContext('2d')!;
  beginDrawing(context, ratio, view);
  drawNames(context, scene, places, 1, nameOpacity(view));
}

function drawNames(
  context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
  { model, shapes: { positions, radii }, colours }: Scene,
  places: readonly number[],
  scale: number,
  opacity = 1,
): void {
  context.globalAlpha = opacity;
  context.fillStyle = colours.text;
  context.font = `${LABEL.size * scale}px ${colours.font}`;
  context.textAlign = 'center';
  for (const place of places) {
    const [x, y] = [positions[2 * place]!, positions[2 * place + 1]! + radii[place]! + LABEL.below * scale];
    context.fillText(model.dots[place]!.label, x, y);
  }
}
