import { sameValue } from '@corvelane/protocol';
import { type CanvasFileElement, sceneOrder } from '@corvelane/protocol/model/canvas/canvas';
import { BOOKKEEPING_KEYS, canvasOrEmpty } from '@corvelane/protocol/model/canvas/canvas-checkpoint';

type Elements = ReadonlyMap<string, CanvasFileElement>;

/** In drawing order. */
const visibleIn = (text: string): Elements =>
  new Map(
    sceneOrder(canvasOrEmpty(text).elements)
      .filter(({ isDeleted }) => !isDeleted)
      .map((element) => [element.id, element]),
  );

/** How many elements come, go, and become different. */
export function canvasStat(before: string, after: string): { added: number; removed: number; changed: number } {
  const [old, next] = [visibleIn(before), visibleIn(after)];
  const keptIn = (elements: Elements): string[] => [...elements.keys()].filter((id) => old.has(id) && next.has(id));
  const kept = keptIn(next);
  // An element's index can be written anew without any of them moving.
  const unseen = sameValue(kept, keptIn(old)) ? [...BOOKKEEPING_KEYS, 'index'] : [...BOOKKEEPING_KEYS];
  const look = (element: CanvasFileElement): object =>
    Object.fromEntries(Object.entries(element).filter(([key]) => !unseen.includes(key)));
  return {
    added: next.size - kept.length,
    removed: old.size - kept.length,
    changed: kept.filter((id) => !sameValue(look(old.get(id)!), look(next.get(id)!))).length,
  };
}
