/*
 * Finds fenced blocks marked as mermaid in the syntax tree and replaces each with a drawn widget.
 * The same search serves twice: for a stretch handed in while decorations are built, and again for
 * one line when the widget asks to edit. Editing selects the code between the fences.
 */
import type { EditorState, Extension, Range } from '@codemirror/state';
import { Decoration, type EditorView } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import type { EditorContext } from '../options.ts';
import { constructs } from './constructs.ts';
import { DiagramWidget } from './diagram-widget.ts';
import { eachBlock } from './each-block.ts';
import type { Stretch } from './reparsed.ts';

interface Diagram extends Stretch {
  readonly body: Stretch;
}

function diagramIn({ doc }: EditorState, block: SyntaxNode): Diagram | null {
  const info = block.getChild('CodeInfo');
  const body = block.getChildren('CodeText');
  const first = body[0];
  // The whole info string has to match once trimmed, so "mermaid x" stays ordinary code. So does a
  // block without any code text.
  if (!info || !first || doc.sliceString(info.from, info.to).trim() !== 'mermaid') return null;
  return { from: block.from, to: block.to, body: { from: first.from, to: body.at(-1)!.to } };
}

function findDiagrams(state: EditorState, stretch: Stretch): readonly Diagram[] {
  const found: Diagram[] = [];
  eachBlock(state, stretch, ({ name, from, node }) => {
    // A block counts for the stretch it begins in, end excluded: with stretches 0 to 10 and 10 to
    // 20, one that begins at 10 is found once.
    const begins = name === 'FencedCode' && from >= stretch.from && from < stretch.to;
    const diagram = begins && diagramIn(state, node);
    if (diagram) found.push(diagram);
  });
  return found;
}

/** Code blocks that say "mermaid", as the diagrams they describe. */
export const diagrams = ({ mountBlockEdit }: Pick<EditorContext, 'mountBlockEdit'>): Extension =>
  constructs({
    find: (state, stretch) =>
      findDiagrams(state, stretch).flatMap(({ from, to, body }): readonly Range<Decoration>[] => {
        // Inside a quote or a list the block does not have its lines for itself.
        const own = state.doc.lineAt(from).from === from;
        const source = state.sliceDoc(body.from, body.to);
        const widget = new DiagramWidget(source, state.readOnly ? undefined : mountBlockEdit, selectBody);
        return [Decoration.replace({ widget, block: own }).range(from, to)];
      }),
  });

function selectBody(view: EditorView, position: number): void {
  const { from, to } = view.state.doc.lineAt(position);
  // Searched anew in the current state, so edits made since the widget was drawn cannot leave
  // stale positions.
  const diagram = findDiagrams(view.state, { from, to: to + 1 })[0];
  if (!diagram) return;
  view.dispatch({ selection: { anchor: diagram.body.from, head: diagram.body.to } });
  view.focus();
}
