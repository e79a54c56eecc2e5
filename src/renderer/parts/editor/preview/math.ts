/*
 * Replaces formulas with drawn widgets by two routes that share `draw`. Display formulas go
 * through `constructs`; inline ones are rebuilt for what is on screen and stay source while the
 * selection touches them. Both routes take their ranges from `mathBetween` and leave out what
 * stands inside code.
 */
import type { EditorState, Extension, Range } from '@codemirror/state';
import { Decoration } from '@codemirror/view';
import { isInsideCode } from '../media/inside-code.ts';
import type { EditorContext } from '../options.ts';
import { constructs } from './constructs.ts';
import { hasNewMath, mathBetween, type MathRange, mathTracking } from './math-ranges.ts';
import { MathWidget } from './math-widget.ts';
import { isRevealed } from './reveal.ts';
import { visibleDecorations } from './visible.ts';

/** Formulas between dollar signs. */
export function math({ mountBlockEdit }: Pick<EditorContext, 'mountBlockEdit'>): Extension {
  const draw = (state: EditorState, { from, to, tex, display }: MathRange): Range<Decoration> => {
    const mountEdit = display && !state.readOnly ? mountBlockEdit : undefined;
    return Decoration.replace({ widget: new MathWidget(tex, display, mountEdit) }).range(from, to);
  };
  return [
    mathTracking,
    // A formula with a line of its own may go over several of the text's, which counts for the height of the page.
    constructs({
      // A formula belongs to the stretch that it begins in: for 10 to 20, one that starts at 20 is
      // left to the next, so neighbouring stretches do not both draw it.
      find: (state, { from, to }) =>
        mathBetween(state, from, to)
          .filter((range) => range.display && range.from >= from && range.from < to)
          .filter((range) => !isInsideCode(state, range.from, range.to))
          .map((range) => draw(state, range)),
      changes: hasNewMath,
    }),
    visibleDecorations(({ state, visibleRanges }) => {
      // Two visible ranges may both yield the same formula. Its copies then stand side by side, so
      // comparing with the start before is enough to drop the second.
      const shown = visibleRanges
        .flatMap(({ from, to }) => mathBetween(state, from, to))
        .filter((range, index, all) => !range.display && range.from !== all[index - 1]?.from)
        .filter(({ from, to }) => !isRevealed(state, from, to) && !isInsideCode(state, from, to));
      return Decoration.set(shown.map((range) => draw(state, range)));
    }),
  ];
}
