// A canvas as a list of elements, each of which somebody changed last.
import { randomInt } from 'node:crypto';
import { type CanvasFileElement, sameValue } from '@corvelane/protocol';

type Elements = readonly CanvasFileElement[];

/** The rule by which editors and the cloud settle a draw too. */
const wins = (one: CanvasFileElement, other: CanvasFileElement): boolean =>
  one.version === other.version ? one.versionNonce < other.versionNonce : one.version > other.version;

/** Every element as it was changed last. What is the same on both sides stays as it is here. */
export async function mergedScene(here: Elements, there: Elements): Promise<CanvasFileElement[]> {
  const merged = new Map(here.map((element) => [element.id, element]));
  for (const element of there) {
    const known = merged.get(element.id);
    if (!known || wins(element, known)) merged.set(element.id, element);
    else if (!wins(known, element) && !sameValue(known, element)) merged.set(element.id, await settled(known, element));
  }
  return Array.from(merged.values());
}

/**
 * Of two forms of one version. Usually the cloud has what a whiteboard made of it. Otherwise a program changed it that knows
 * nothing of versions, and without a new one the change would never leave this device.
 */
async function settled(here: CanvasFileElement, there: CanvasFileElement): Promise<CanvasFileElement> {
  if (isSameDrawing(here, there)) return there;
  const { sceneElements } = await import('@corvelane/scene');
  const [mine] = sceneElements([here]);
  const [theirs] = sceneElements([there]);
  if (!mine || !theirs || isSameDrawing(mine, theirs)) return there;
  return { ...mine, version: here.version + 1, versionNonce: randomInt(2 ** 31) };
}

/** Older and other programs leave out what goes without saying. */
function isSameDrawing(one: CanvasFileElement, other: CanvasFileElement): boolean {
  const isSaid = (key: string): boolean =>
    key !== 'updated' && (one[key] ?? null) !== null && (other[key] ?? null) !== null;
  return Object.keys(one).every((key) => !isSaid(key) || sameValue(one[key], other[key]));
}

/** What was changed here and is not known there. */
export function newerHere(here: Elements, there: Elements): CanvasFileElement[] {
  const known = new Map(there.map((element) => [element.id, element]));
  return here.filter((element) => {
    const other = known.get(element.id);
    return !other || wins(element, other);
  });
}

/** The images that the elements show, each once. */
export function shownImages(elements: Elements): string[] {
  const shown = elements.flatMap(({ type, isDeleted, fileId }) =>
    type === 'image' && !isDeleted && typeof fileId === 'string' ? [fileId] : [],
  );
  return [...new Set(shown)];
}
