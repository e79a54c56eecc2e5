/*
 * Gives an agent two tools for canvas files: one lists the elements a page at a time, the other
 * applies a batch of operations. Both check the path, ask `refusal` and then start from
 * `draftText`, so an agent sees and builds on changes it has only proposed. An edit parses that
 * text, applies the operations, serializes the result and hands it to `writeText`, as a proposal
 * or as a change that takes effect at once. The operations name elements by the ids that reading
 * shows.
 */
import { documentBasename, errorCode, FILE_NOT_FOUND, isCanvasPath, z, type EngineClient } from '@corvelane/protocol';
import { emptyCanvas, parseCanvas, sceneOrder, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { AUTHORED } from '@corvelane/protocol/model/canvas/canvas-elements';
import { canvasOpSchema } from '@corvelane/protocol/model/canvas/canvas-ops';
import { tool, type ToolSet } from 'ai';
import type { ToolContext } from '../context.ts';
import { checkpointNote, writeText } from '../files/change.ts';
import { draftText } from '../files/standing-text.ts';
import { refusal } from '../reach/refusals.ts';
import { applied, awaitingReview, proposes } from '../reach/review.ts';
import { compactElement } from './compact-element.ts';
import { plainSchema } from './plain-schema.ts';

const CANVAS_PAGE_ELEMENTS = 300;

const path = z.string().min(1).describe('workspace-relative path to a .excalidraw file');

/**
 * Built from `AUTHORED`, so the description of `edit_canvas` follows when a kind or its fields
 * change.
 */
const neededByKind = Object.entries(AUTHORED)
  .map(([kind, fields]) => `${kind} (${fields.join(', ')})`)
  .join('; ');

export const canvasReading = (context: ToolContext): ToolSet => ({
  read_canvas: tool({
    description:
      'Read a canvas as a compact list of its elements: id, type, position and size, the text of a text element, the ' +
      'file id of an image, never its bytes. Read it before edit_canvas, so that you know the ids. A large canvas comes ' +
      'a page of elements at a time, and the page says which element to continue from.',
    inputSchema: z.object({
      path,
      start_element: z.int().min(1).optional().describe('first element to return, 1-based, in scene order'),
    }),
    async execute({ path: canvas, start_element = 1 }) {
      assertCanvas(canvas);
      return (await refusal(context, canvas)) ?? readCanvas(context, canvas, start_element);
    },
  }),
});

/**
 * Positions are counted afresh on every read, so an edit between two pages can shift which element
 * a number means.
 */
async function readCanvas(context: ToolContext, canvas: string, first: number) {
  const text = await draftText(context, canvas, canvasText);
  // An empty text ends here too, so a blank file is reported like a missing one.
  if (!text) return `There is no canvas at ${canvas}.`;
  // Deleted elements stay in the file with a flag, so they are dropped before counting, or the
  // totals and page numbers would include them.
  const live = sceneOrder(parseCanvas(text).elements).filter(({ isDeleted }) => !isDeleted);
  const total = live.length;
  // The lower bound of 1 lets the default start pass on a canvas without elements, which then
  // gives an empty list and a total of 0.
  if (first > Math.max(total, 1)) return `${canvas} has ${total} elements.`;
  // `first` and `last` both count from 1 and are both included. With 650 elements and a start of
  // 301, `last` is 600 and the page says to continue from 601.
  const last = Math.min(total, first - 1 + CANVAS_PAGE_ELEMENTS);
  const onwards = last < total ? ` Continue with start_element=${last + 1}.` : '';
  // `page` is added only when elements lie before or after this page, so a small canvas comes
  // without it.
  return {
    elements: live.slice(first - 1, last).map(compactElement),
    totalElements: total,
    ...((first > 1 || last < total) && { page: `Elements ${first}-${last} of ${total}.${onwards}` }),
  };
}

export const canvasChanges = (context: ToolContext): ToolSet => ({
  edit_canvas: tool({
    description: [
      'Change a canvas by operations that name elements by id, or start a new one at a free path. Read the canvas first for its ids.',
      '- add: an Excalidraw element with an id, a type and the fields of its type. Every field you leave out takes ' +
        `Excalidraw's default, except these, which you must give: ${neededByKind}.`,
      '- update: a patch in two halves. props.set gives fields new values; props.unset removes fields, and is the only ' +
        'way to do so: setting null sets the field to null, a real value for fields such as roundness and ' +
        'containerId. A field named in neither half stays as it is.',
      '- delete: soft-deletes one element; Excalidraw can restore it on undo.',
      '- addImage: puts a new image on the canvas, a real base64 image data URL of at most 4MB, together with the ' +
        'element that shows it.',
      "An add or update that sets a fileId must name a file already in the canvas's files, or the element renders as a " +
        'permanently broken image.',
    ].join('\n'),
    inputSchema: plainSchema(z.object({ path, ops: z.array(canvasOpSchema) })),
    async execute({ path: canvas, ops }, { toolCallId }) {
      assertCanvas(canvas);
      const refused = await refusal(context, canvas);
      // A refusal keeps the shape of the other answers, with `proposed` false because nothing was
      // put forward.
      if (refused) return { proposed: false, message: refused };
      const propose = proposes(context, canvas);
      // This one text is both what the operations are applied to and what `writeText` is told the
      // change is based on, so the two must not come from separate reads.
      const basedOn = await draftText(context, canvas, canvasText);
      // Loaded only when an edit runs, so reading a canvas does not need the scene package.
      const { applyCanvasOps } = await import('@corvelane/scene');
      // Without a text the operations start from an empty canvas, which is how a new file is made.
      // An operation that cannot be applied throws here, before anything is written, so a batch
      // takes effect as a whole or not at all.
      const content = serializeCanvas(applyCanvasOps(basedOn ? parseCanvas(basedOn) : emptyCanvas(), ops));
      const { checkpointId } = await writeText(context, { path: canvas, content, propose, basedOn, toolCallId });
      const note = checkpointNote(checkpointId);
      const message = propose
        ? awaitingReview(`Proposed an edit to ${canvas}${note}.`)
        : applied(`Edited ${canvas}${note}.`);
      return { proposed: propose, message };
    },
  }),
});

/**
 * Throws where `refusal` would answer with a sentence. The second condition turns away a path such
 * as "Art/.excalidraw", which has the ending but no name.
 */
function assertCanvas(canvas: string): void {
  if (isCanvasPath(canvas) && documentBasename(canvas)) return;
  throw new Error(`${canvas} is not a canvas — this tool only reads and writes .excalidraw files.`);
}

/** Empty where there is no canvas yet. */
async function canvasText(engine: EngineClient, canvas: string): Promise<string> {
  try {
    const { bytes } = await engine['file.read']({ path: canvas });
    return Buffer.from(bytes).toString('utf8');
  } catch (error) {
    // Only a missing file counts as empty. If another failure did too, an edit would start from an
    // empty canvas and could replace one that is there but could not be read.
    if (['ENOENT', FILE_NOT_FOUND].includes(errorCode(error) ?? '')) return '';
    throw error;
  }
}
