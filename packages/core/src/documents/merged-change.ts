import { PAGE_TEXT_KEY } from '@corvelane/protocol/model/pages/page-document';
import * as Y from 'yjs';
import type { TextDelta } from './shadow-doc.ts';
import { applyTextDiff } from './text-diff.ts';

/**
 * Carries a change that was made on one text onto another that has moved on from it: the steps that make it there.
 * The fixed client ids give every device the same merge.
 */
export function mergedChange(base: string, standing: string, changed: string): TextDelta {
  const [origin, change, page] = [1, 2, 3].map((clientID) => Object.assign(new Y.Doc(), { clientID })) as [
    Y.Doc,
    Y.Doc,
    Y.Doc,
  ];
  origin.getText(PAGE_TEXT_KEY).insert(0, base);
  for (const copy of [change, page]) Y.applyUpdate(copy, Y.encodeStateAsUpdate(origin));
  change.transact(() => applyTextDiff(change.getText(PAGE_TEXT_KEY), changed));
  page.transact(() => applyTextDiff(page.getText(PAGE_TEXT_KEY), standing));

  let steps: TextDelta = [];
  page.getText(PAGE_TEXT_KEY).observe((event) => {
    steps = event.delta as TextDelta;
  });
  Y.applyUpdate(page, Y.encodeStateAsUpdate(change, Y.encodeStateVector(page)));
  for (const doc of [origin, change, page]) doc.destroy();
  return steps;
}

/** The text that has moved on, with the change made in it. */
export function mergedText(base: string, standing: string, changed: string): string {
  let at = 0;
  const parts = mergedChange(base, standing, changed).map(({ retain = 0, delete: gone = 0, insert = '' }) => {
    const kept = standing.slice(at, at + retain);
    at += retain + gone;
    return kept + insert;
  });
  return parts.join('') + standing.slice(at);
}
