/*
 * Matches elements by id and raises versions on copies; those with no known counterpart, or
 * already ahead of it, come back as the same objects.
 */
import { bumpVersion } from '#library';
import type { CanvasFileElement } from '@corvelane/protocol';
import type { ExcalidrawElement } from '@excalidraw/element/types';

/** Lets each element that replaces another copy of itself count as newer than that copy. */
export function raisedAbove(
  elements: readonly CanvasFileElement[],
  existing: readonly CanvasFileElement[],
): CanvasFileElement[] {
  const known = new Map(existing.map((element) => [element.id, element]));
  return elements.map((element) => {
    const old = known.get(element.id);
    // The same version with the same nonce is the same state and needs no raise.
    const isBehind =
      old &&
      (old.version > element.version || (old.version === element.version && old.versionNonce !== element.versionNonce));
    if (!isBehind) return element;
    const copy = { ...element };
    bumpVersion(copy as unknown as ExcalidrawElement, old.version);
    return copy;
  });
}
