/*
 * Completes wiki links from the documents of the workspace. The source looks back from the cursor
 * for an open "[[" and offers the options that pageLinks builds from the current list. Picking one
 * runs its insertLink function, which writes the target and puts the cursor behind the closing
 * brackets. Without a documentList nothing is offered.
 */
import {
  type Completion,
  type CompletionContext,
  type CompletionResult,
  type CompletionSource,
  pickedCompletion,
} from '@codemirror/autocomplete';
import type { EditorView } from '@codemirror/view';
import { CANVAS_EXTENSION, documentBasename, isCanvasPath, MD_EXTENSION } from '@corvelane/protocol';
import type { EditorContext } from '../options.ts';

const TYPED = /\[\[[^[\]\n]*$/;

/** Offers the pages and canvases of the workspace after "[[". */
export const pageLinkCompletion =
  ({ documentList, linkTargetFor }: Pick<EditorContext, 'documentList' | 'linkTargetFor'>): CompletionSource =>
  (context: CompletionContext): CompletionResult | null => {
    const typed = documentList && context.matchBefore(TYPED);
    if (!typed) return null;
    // The match includes both brackets, so a length of 2 means that nothing follows them yet.
    const isEmpty = typed.text.length === 2;
    return {
      from: typed.from + 2,
      options: pageLinks(documentList(), linkTargetFor),
      // Before anything is typed the documents come in their own order; the first letter asks anew, to rank them.
      filter: !isEmpty,
      ...(!isEmpty && { validFor: /^[^[\]\n]*$/ }),
    };
  };

export function pageLinks(
  paths: readonly string[],
  targetFor = (_path: string, name: string): string => name,
): readonly Completion[] {
  const nameOf = (path: string): string => documentBasename(path).toLowerCase();
  const [canvases, pages] = [paths.filter(isCanvasPath), paths.filter((path) => !isCanvasPath(path))];
  const [canvasNames, pageNames] = [new Set(canvases.map(nameOf)), new Set(pages.map(nameOf))];
  return paths.map((path) => {
    const label = documentBasename(path);
    // Only a canvas and a page of one name, whatever the case, get their extensions; two pages
    // that share a name both keep it bare, and detail tells them apart.
    const isAmbiguous = canvasNames.has(nameOf(path)) && pageNames.has(nameOf(path));
    const extension = isCanvasPath(path) ? CANVAS_EXTENSION : MD_EXTENSION;
    const name = isAmbiguous ? label + extension : label;
    // targetFor runs when an option is picked, not for each document in the list.
    return { label, detail: path, apply: insertLink(() => targetFor(path, name)) };
  });
}

/** Closes the link, unless the editor did so when its brackets were typed. */
const insertLink =
  (targetOf: () => string) =>
  (view: EditorView, completion: Completion, from: number, to: number): void => {
    const target = targetOf();
    const isClosed = view.state.sliceDoc(to, to + 2) === ']]';
    // With from at 2 and the target "Plan", the cursor goes to 2 + 4 + 2 = 8, behind "]]" whether
    // it was there or is added here.
    view.dispatch({
      changes: { from, to, insert: isClosed ? target : `${target}]]` },
      selection: { anchor: from + target.length + 2 },
      userEvent: 'input.complete',
      annotations: pickedCompletion.of(completion),
      scrollIntoView: true,
    });
  };
