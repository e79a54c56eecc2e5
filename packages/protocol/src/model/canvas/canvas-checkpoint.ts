// What a recorded change did to a canvas, and whether it can still be undone. The scene package computes and undoes it.
import { sameValue } from '../../util/same-value.ts';
import { strictRecord, z } from '../../util/schema.ts';
import { type CanvasDocument, CanvasFileElement, emptyCanvas, parseCanvas } from './canvas.ts';

const elementPartialSchema = z.record(z.string(), z.unknown());

/** An element's fields as they were before the change, and as the change left them. */
const deltaSchema = strictRecord({ deleted: elementPartialSchema, inserted: elementPartialSchema });
const deltasById = z.record(z.string(), deltaSchema);

export const canvasCheckpointSchema = strictRecord({
  v: z.literal(2),
  kind: z.literal('canvas.elementsDelta'),
  delta: strictRecord({ added: deltasById, removed: deltasById, updated: deltasById }),
  /** The removed elements whole, since the delta of a soft deletion holds only the fields that changed. */
  removedElements: z.record(z.string(), CanvasFileElement),
});
export type CanvasCheckpointBody = z.infer<typeof canvasCheckpointSchema>;

/** These change with every edit and say nothing about content. */
export const BOOKKEEPING_KEYS: ReadonlySet<string> = new Set(['version', 'versionNonce', 'updated']);

/** The scene before a write, which may not exist yet or may be damaged. */
export function canvasOrEmpty(text: string): CanvasDocument {
  try {
    return parseCanvas(text);
  } catch {
    return emptyCanvas();
  }
}

/** The body that a checkpoint's text holds; nothing for the checkpoints of pages and whole scenes. */
export function readCanvasCheckpointBody(text: string): CanvasCheckpointBody | undefined {
  // A page's history has thousands of texts, and each that cannot be parsed costs an error.
  if (!/^\s*\{/.test(text)) return undefined;
  try {
    return canvasCheckpointSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}

/** What a checkpoint's text begins with when it holds such a body. */
const BODY_START = JSON.stringify({ v: 2, kind: 'canvas.elementsDelta' }).slice(0, -1);

/** For texts of which only the beginning is known. */
export const beginsCanvasCheckpointBody = (text: string): boolean => text.startsWith(BODY_START);

const byId = (elements: readonly CanvasFileElement[]): Map<string, CanvasFileElement> =>
  new Map(elements.map((element) => [element.id, element]));

interface CanvasVersionBreach {
  id: string;
  /** A kept nonce hides the change from history; a version that did not rise loses every merge. */
  reason: 'nonce' | 'version';
}

/** The first element that changed without the bookkeeping that makes a change count. */
export function findCanvasVersionBreach(
  before: CanvasDocument,
  after: CanvasDocument,
): CanvasVersionBreach | undefined {
  const earlier = byId(before.elements);
  for (const element of after.elements) {
    const old = earlier.get(element.id);
    if (!old || !changedKeys({ ...old, ...element }, old, element).length) continue;
    if (old.versionNonce === element.versionNonce) return { id: element.id, reason: 'nonce' };
    if (element.version <= old.version) return { id: element.id, reason: 'version' };
  }
  return undefined;
}

type Fields = Readonly<Record<string, unknown>>;

/** Those of the given fields, bookkeeping aside, in which the two differ by value. */
const changedKeys = (fields: Fields, a: Fields, b: Fields): string[] =>
  Object.keys(fields).filter((key) => !BOOKKEEPING_KEYS.has(key) && !sameValue(a[key], b[key]));

type CanvasUndoDrift = { id: string; reason: 'gone' } | { id: string; reason: 'fields'; keys: string[] };

/** The first element that no longer holds what the change left there. */
export function findCanvasUndoDrift(current: CanvasDocument, body: CanvasCheckpointBody): CanvasUndoDrift | undefined {
  const elements = byId(current.elements);
  const { added, updated, removed } = body.delta;
  for (const [id, delta] of [added, updated, removed].flatMap((group) => Object.entries(group))) {
    const element = elements.get(id);
    if (element) {
      const keys = changedKeys(delta.inserted, delta.inserted, element).filter(
        (key) => key !== 'boundElements' || !holdsBindings(element, delta),
      );
      if (keys.length) return { id, reason: 'fields', keys };
    } else if (!Object.hasOwn(removed, id) || !Object.hasOwn(body.removedElements, id)) {
      return { id, reason: 'gone' };
    }
  }
  return undefined;
}

/**
 * Of an element that was there before, a delta holds only the bindings that came and went, not the whole list. The
 * element still holds what the change left when the ones that came are there and the ones that went are not.
 */
function holdsBindings(
  { boundElements }: CanvasFileElement,
  { deleted, inserted }: z.infer<typeof deltaSchema>,
): boolean {
  if (!Array.isArray(deleted.boundElements) || !Array.isArray(inserted.boundElements)) return false;
  const current = Array.isArray(boundElements) ? boundElements : [];
  const isThere = (binding: unknown): boolean => current.some((candidate) => sameValue(candidate, binding));
  return inserted.boundElements.every(isThere) && !deleted.boundElements.some(isThere);
}

interface CanvasDeltaEntry {
  id: string;
  kind: 'added' | 'removed' | 'updated';
}

/** The elements that a change touched, as history lists them. */
export function canvasDeltaEntries({ delta }: CanvasCheckpointBody): CanvasDeltaEntry[] {
  return (['added', 'removed', 'updated'] as const).flatMap((kind) =>
    Object.keys(delta[kind]).map((id) => ({ id, kind })),
  );
}
