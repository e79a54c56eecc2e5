/** Where something stood that is gone: between two neighbours, which may go in their turn. */
export interface Gap {
  parent: Node;
  before: Node | null;
  after: Node | null;
}

type Removal = Pick<MutationRecord, 'target' | 'previousSibling' | 'nextSibling'>;

/** The gap that is left of an element when `node` has been removed, which may be the element, a parent or a neighbour. */
export function widen(gap: Gap | undefined, element: Element, node: Node, removal: Removal): Gap | undefined {
  if (node.contains(element) || (gap && node.contains(gap.parent))) {
    return { parent: removal.target, before: removal.previousSibling, after: removal.nextSibling };
  }
  if (node === gap?.before) return { ...gap, before: removal.previousSibling };
  if (node === gap?.after) return { ...gap, after: removal.nextSibling };
  return gap;
}

export const gapAfter = (element: Element): Gap => ({
  parent: element.parentNode ?? element,
  before: element,
  after: element.nextSibling,
});

/** What has taken the place of the old counts as after the gap. */
export function isAfter({ parent, before, after }: Gap, element: Element): boolean {
  const start = document.createRange();
  if (before?.parentNode === parent) start.setStartAfter(before);
  else if (after?.parentNode === parent) start.setStartBefore(after);
  else start.setStart(parent, 0);
  return start.comparePoint(element, 0) >= 0;
}
