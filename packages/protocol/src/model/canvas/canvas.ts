// A canvas file: a scene in the Excalidraw format, read leniently and written canonically.
import { openRecord, z } from '../../util/schema.ts';

/** An element as a file may hold it; kinds and fields that newer editors add survive. */
export const CanvasFileElement = openRecord({
  id: z.string(),
  type: z.string(),
  version: z.number(),
  versionNonce: z.number(),
  /** The element's place in the drawing order; scenes of older editors have none. */
  index: z.string().nullable().default(null),
  isDeleted: z.boolean().default(false),
});
export type CanvasFileElement = z.infer<typeof CanvasFileElement>;

export const CanvasFile = openRecord({
  id: z.string(),
  mimeType: z.string(),
  dataURL: z.string(),
  /** In milliseconds since the epoch. */
  created: z.number(),
});
export type CanvasFile = z.infer<typeof CanvasFile>;

export const CanvasDocument = openRecord({
  type: z.literal('excalidraw'),
  version: z.number(),
  source: z.string().default('corvelane'),
  elements: z.array(CanvasFileElement),
  appState: z.record(z.string(), z.unknown()).default({}),
  /** Keeps images that no element shows, so that an undone deletion shows its image again. */
  files: z.record(z.string(), CanvasFile).default({}),
});
export type CanvasDocument = z.infer<typeof CanvasDocument>;

export const emptyCanvas = (): CanvasDocument => ({
  type: 'excalidraw',
  version: 2,
  source: 'corvelane',
  elements: [],
  appState: {},
  files: {},
});

export function parseCanvas(text: string): CanvasDocument {
  const raw = JSON.parse(text) as CanvasDocument;
  const document = CanvasDocument.parse(raw);
  // The check moves declared fields to the front. Files are compared by people and by version control, so an
  // element keeps the order its writer gave it.
  return { ...document, elements: document.elements.map((element, at) => ({ ...raw.elements[at], ...element })) };
}

/** The elements in drawing order. One element without an index keeps the whole list as it stands. */
export function sceneOrder<T extends Pick<CanvasFileElement, 'id' | 'index'>>(elements: readonly T[]): T[] {
  if (elements.some(({ index }) => index === null)) return [...elements];
  return elements.toSorted((a, b) => compareText(a.index!, b.index!) || compareText(a.id, b.id));
}

const compareText = (a: string, b: string): number => (a < b ? -1 : Number(a > b));

export function serializeCanvas(document: CanvasDocument): string {
  const { type, version, source, elements, appState, files, ...rest } = document;
  const sortedFiles = Object.fromEntries(Object.entries(files).toSorted(([a], [b]) => compareText(a, b)));
  const canonical = { type, version, source, elements: sceneOrder(elements), appState, files: sortedFiles, ...rest };
  return `${JSON.stringify(canonical, null, 2)}\n`;
}

/** What search finds a canvas by: its texts and the names of its frames. */
export function canvasText({ elements }: CanvasDocument): string[] {
  return sceneOrder(elements)
    .filter(({ isDeleted }) => !isDeleted)
    .map(({ type, text, name }) => (type === 'text' ? text : type === 'frame' ? name : undefined))
    .filter((text) => typeof text === 'string');
}
