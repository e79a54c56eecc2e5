/**
 * Builds a whiteboard drawing as JSON text from a few small helpers. `words` and `arrow` work out
 * a place and pass it to `element`, which numbers what it makes through a counter shared by the
 * module. The helpers run while the list is being built, so its order also sets the ids and the
 * stacking.
 */
type Place = readonly [x: number, y: number, width: number, height: number];

let count = 0;
/** What is left out gets the whiteboard's defaults. */
function element(type: string, [x, y, width, height]: Place, fields: object = {}): object {
  const id = String(++count);
  // Padded to two digits so that the text sorts like the number: the ninth gets "a09", the tenth
  // "a10". That holds up to 99 elements.
  const version = { index: `a${id.padStart(2, '0')}`, seed: count, version: 1, versionNonce: count };
  return { id, type, x, y, width, height, ...version, ...fields };
}

/**
 * The width is an estimate of half the font size for each character: "Orders" at size 20 becomes
 * 60 wide and 25 high.
 */
const words = (text: string, x: number, y: number, fontSize = 20, link: string | null = null): object =>
  element('text', [x, y, text.length * fontSize * 0.5, fontSize * 1.25], { text, fontSize, fontFamily: 5, link });
const filled = (backgroundColor: string) => ({ backgroundColor, fillStyle: 'solid', roundness: { type: 3 } });
const arrow = (x: number, y: number, width: number): object =>
  element('arrow', [x, y, width, 0], {
    points: [
      [0, 0],
      [width, 0],
    ],
  });

/** How the stand at the design fair is set up. */
export const STAND_LAYOUT = JSON.stringify({
  type: 'excalidraw',
  version: 2,
  elements: [
    words('Design fair, 21 April', 0, -70, 28),
    element('rectangle', [0, 0, 760, 420], { roundness: { type: 3 } }),
    element('rectangle', [40, 40, 260, 150], filled('#a5d8ff')),
    words('Bedroom corner', 95, 100),
    element('rectangle', [40, 260, 420, 70], filled('#ffec99')),
    ...[80, 220, 360].map((x) => element('ellipse', [x, 275, 40, 40], filled('#ffffff'))),
    words('Three lamps, one of them open', 95, 345),
    element('diamond', [540, 70, 160, 120], filled('#b2f2bb')),
    words('Orders', 590, 118, 20, '[[Shop page]]'),
    arrow(860, 300, -140),
    words('People come in here', 800, 320),
  ],
  appState: {},
  files: {},
});
