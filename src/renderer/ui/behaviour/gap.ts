/** Where something stood that is gone: between two neighbours, which may go in their turn. */
export interface Gap {
  parent: Node;
  before: Node | null;
  after: Node | null;
}

/** Where the element stood, as far as these changes and what was known before them tell; nothing while it is there. */
export function gapLeftBy(element: Element, changes: readonly MutationRecord[], known?: Gap): Gap | undefined {
  if (element.isConnected) return undefined;
  const unread = [...changes];
  let gap = known;
  // What is gone already may be taken apart afterwards, so the changes are not in the order of the layers.
  for (let lost: Node = gap?.parent ?? element; !lost.isConnected; lost = gap.parent) {
    const place = unread.findIndex(({ removedNodes }) => Array.from(removedNodes).some((node) => node.contains(lost)));
    if (place < 0) return gap;
    const [{ target, previousSibling, nextSibling }] = unread.splice(place, 1) as [MutationRecord];
    gap = { parent: target, before: previousSibling, after: nextSibling };
  }
  for (const { removedNodes, previousSibling, nextSibling } of unread) {
    for (const node of removedNodes) {
      if (node === gap?.before) gap = { ...gap, before: previousSibling };
      if (node === gap?.after) gap = { ...gap, after: nextSibling };
    }
  }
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
