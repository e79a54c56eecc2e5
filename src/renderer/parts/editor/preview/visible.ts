import { syntaxTree } from '@codemirror/language';
import type { Extension, Transaction } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { mayReveal } from './reveal.ts';

interface VisibleOptions {
  /** Whether a transaction changed something else that the decorations depend on. */
  readonly changes?: (transaction: Transaction) => boolean;
  /** The cursor passes over what is replaced in one step. */
  readonly atomic?: boolean;
}

/**
 * Decorations for what is on screen: `build` looks at `view.visibleRanges` alone, whatever the length of the page. They
 * may not replace line breaks or add blocks of their own; `constructs` does.
 */
export function visibleDecorations(
  build: (view: EditorView) => DecorationSet,
  { changes, atomic = false }: VisibleOptions = {},
): Extension {
  const outdated = ({ transactions, viewportChanged, startState, state }: ViewUpdate): boolean =>
    viewportChanged ||
    syntaxTree(startState) !== syntaxTree(state) ||
    transactions.some((transaction) => mayReveal(transaction) || changes?.(transaction));

  return ViewPlugin.define(
    (view) => ({
      decorations: build(view),
      update(update: ViewUpdate) {
        if (outdated(update)) this.decorations = build(update.view);
      },
    }),
    {
      decorations: (plugin) => plugin.decorations,
      provide: (plugin) =>
        atomic ? EditorView.atomicRanges.of((view) => view.plugin(plugin)?.decorations ?? Decoration.none) : [],
    },
  );
}
