import { foldedRanges } from '@codemirror/language';
import type { EditorState, Extension, Line, Range } from '@codemirror/state';
import { Decoration, type EditorView } from '@codemirror/view';
import type { BlockEditContent, EditorContext, Mount } from '../options.ts';
import { eachBlock } from '../preview/each-block.ts';
import { isRevealed } from '../preview/reveal.ts';
import { visibleDecorations } from '../preview/visible.ts';
import { type Block, lineClass, visibleLines } from './block-lines.ts';
import { calloutAt, type CalloutHeader } from '../../../app/markdown/callout-header.ts';
import { hoveredCallout, hoverTracking } from './callout-hover.ts';
import { calloutLook } from '../../../app/markdown/callout-types.ts';
import { CalloutEditWidget, CalloutIconWidget } from './callout-widgets.ts';

/** Draws quotes that begin with a type, as in "> [!tip]", as boxes with an icon and a title. */
export const callouts = ({ mountBlockEdit }: Pick<EditorContext, 'mountBlockEdit'>): Extension => [
  hoverTracking,
  visibleDecorations(
    (view) => {
      const found: Range<Decoration>[] = [];
      for (const visible of view.visibleRanges) {
        eachBlock(view.state, visible, ({ name, from, to }) => {
          const header = name === 'Blockquote' && calloutAt(view.state, from);
          if (header) found.push(...draw(view, { from, to }, header, mountBlockEdit));
          return !header;
        });
      }
      return Decoration.set(found, true);
    },
    {
      changes: ({ startState, state }) =>
        foldedRanges(startState) !== foldedRanges(state) ||
        startState.field(hoveredCallout) !== state.field(hoveredCallout),
    },
  ),
];

function* draw(
  view: EditorView,
  callout: Block,
  header: CalloutHeader,
  mountEdit?: Mount<BlockEditContent>,
): Generator<Range<Decoration>> {
  const { state } = view;
  const first = state.doc.lineAt(callout.from);
  const end = isFolded(state, first, callout.to) ? first.to : callout.to;
  const { icon, tone } = calloutLook(header.type);
  const hovered = state.field(hoveredCallout) === first.from;

  for (const line of visibleLines(view, { from: first.from, to: end })) {
    const classes = ['cvl-callout', `cvl-callout-${tone}`];
    if (line.from === first.from) classes.push('cvl-callout-first', 'cvl-callout-title');
    if (line.from === first.from && hovered) classes.push('cvl-callout-hover');
    if (line.to >= end) classes.push('cvl-callout-last');
    yield lineClass(line, classes.join(' '));
  }

  if (!isRevealed(state, callout.from, callout.to)) {
    const title = first.text.slice(header.length).trim() ? '' : header.type[0]!.toUpperCase() + header.type.slice(1);
    const marker = first.from + first.text.indexOf('[!');
    yield Decoration.replace({ widget: new CalloutIconWidget(icon, title) }).range(marker, first.from + header.length);
  }
  if (mountEdit && !state.readOnly)
    yield Decoration.widget({ widget: new CalloutEditWidget(mountEdit), side: 1 }).range(first.to);
}

function isFolded(state: EditorState, first: Line, end: number): boolean {
  let folded = false;
  foldedRanges(state).between(first.to, first.to, (from, to) => {
    folded ||= from === first.to && to >= end;
  });
  return folded;
}
