import { syntaxTree } from '@codemirror/language';
import { type EditorState, StateEffect, StateField } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { calloutAt } from '../../../app/markdown/callout-header.ts';
import type { Block } from './block-lines.ts';

const setHovered = StateEffect.define<number | null>();

/** Where the callout under the pointer begins. */
export const hoveredCallout = StateField.define<number | null>({
  create: () => null,
  update(start, { changes, effects }) {
    const set = effects.find((effect) => effect.is(setHovered));
    return set ? set.value : start && changes.mapPos(start);
  },
});

/** The outermost callout around a position. */
export function calloutAround(state: EditorState, position: number): Block | null {
  let found: Block | null = null;
  for (let node = syntaxTree(state).resolveInner(position, 1); node.parent; node = node.parent) {
    if (node.name === 'Blockquote' && calloutAt(state, node.from)) found = node;
  }
  return found;
}

const hover = (view: EditorView, start: number | null): void => {
  if (view.state.field(hoveredCallout) !== start) view.dispatch({ effects: setHovered.of(start) });
};

export const hoverTracking = [
  hoveredCallout,
  EditorView.domEventHandlers({
    mousemove({ target }, view) {
      const line = target instanceof Element && target.closest('.cvl-callout');
      const callout = line && view.contentDOM.contains(line) ? calloutAround(view.state, view.posAtDOM(line)) : null;
      hover(view, callout && view.state.doc.lineAt(callout.from).from);
    },
    mouseleave: (_event, view) => hover(view, null),
  }),
];
