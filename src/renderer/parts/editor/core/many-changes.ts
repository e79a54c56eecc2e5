import { Annotation, type ChangeSet, EditorState, type Extension } from '@codemirror/state';
import { ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { ySyncAnnotation, ySyncFacet } from 'y-codemirror.next';

/** With so many steps one pass through the text is quicker than a search for the place of each change. */
const MANY = 300;

const inOnePass = Annotation.define<boolean>();

/**
 * The binding writes each change into the shared text by itself, and may search for its place from the start of the
 * text: thousands of words deleted at once took seconds. It leaves changes alone that it takes for the text's own, so
 * many at once are marked as such and written here.
 */
export const manyChanges: Extension = [
  EditorState.transactionExtender.of((transaction) => {
    const { startState, changes } = transaction;
    if (transaction.annotation(ySyncAnnotation) || stepsOf(changes).length < MANY) return null;
    return { annotations: [inOnePass.of(true), ySyncAnnotation.of(startState.facet(ySyncFacet))] };
  }),
  ViewPlugin.define(() => ({ update: write })),
];

function write({ transactions, changes, state }: ViewUpdate): void {
  if (!transactions[0]?.annotation(inOnePass)) return;
  const binding = state.facet(ySyncFacet);
  const { ytext } = binding;
  ytext.doc!.transact(() => ytext.applyDelta(stepsOf(changes)), binding);
}

/** The changes as a walk through the text. */
function stepsOf(changes: ChangeSet): object[] {
  const steps: object[] = [];
  let at = 0;
  changes.iterChanges((from, to, _fromB, _toB, inserted) => {
    steps.push({ retain: from - at }, { delete: to - from }, { insert: inserted.toString() });
    at = to;
  });
  return steps;
}
