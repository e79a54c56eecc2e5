import type { Extension, Line, Range } from '@codemirror/state';
import { Decoration, type EditorView } from '@codemirror/view';
import { eachBlock } from '../preview/each-block.ts';
import { visibleDecorations } from '../preview/visible.ts';
import { type Block, lineClass, visibleLines } from './block-lines.ts';
import { calloutAt } from '../../../app/markdown/callout-header.ts';

const CODE = new Set(['FencedCode', 'CodeBlock']);

/** Sets the lines of quotes and of code apart. Where one stands in the other, a line belongs to the inner one. */
export const quoteAndCodeLines = (): Extension =>
  visibleDecorations((view) => {
    const lines = new Map<number, Range<Decoration>>();
    for (const visible of view.visibleRanges) {
      eachBlock(view.state, visible, ({ name, from, to }) => {
        if (CODE.has(name)) dress(view, { from, to }, lines, codeLine);
        else if (name === 'Blockquote' && !calloutAt(view.state, from))
          dress(view, { from, to }, lines, () => 'cvl-quote-line');
      });
    }
    return Decoration.set([...lines.values()], true);
  });

function dress(
  view: EditorView,
  block: Block,
  lines: Map<number, Range<Decoration>>,
  classOf: (line: Line, block: Block) => string,
): void {
  for (const line of visibleLines(view, block)) lines.set(line.from, lineClass(line, classOf(line, block)));
}

const codeLine = (line: Line, { from, to }: Block): string =>
  ['cvl-code-line', line.from <= from && 'cvl-code-first', line.to >= to && 'cvl-code-last'].filter(Boolean).join(' ');
