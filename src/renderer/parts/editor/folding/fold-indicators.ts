/*
 * Puts a button at the start of visible lines whose block can fold. For each such line
 * foldableBlock decides whether there is a button at all and foldBelow whether it shows as closed.
 * A press goes to toggleFold, the folded ranges change with it, and the test at the end then has
 * the buttons built anew.
 */
import { foldedRanges } from '@codemirror/language';
import type { Range } from '@codemirror/state';
import { Decoration, type EditorView, WidgetType } from '@codemirror/view';
import { lucideChevronDown } from '@ng-icons/lucide';
import { visibleLines } from '../blocks/block-lines.ts';
import { lineIcon } from '../blocks/line-icon.ts';
import { visibleDecorations } from '../preview/visible.ts';
import { toggleFold } from './fold-commands.ts';
import { foldableBlock, foldBelow, foldKinds } from './foldable.ts';

class FoldIndicator extends WidgetType {
  readonly #kind: string;
  readonly #closed: boolean;

  constructor(kind: string, closed: boolean) {
    super();
    this.#kind = kind;
    this.#closed = closed;
  }

  /**
   * CodeMirror keeps the button that is in the page when this holds, so equal ones are not drawn
   * again.
   */
  override eq(other: FoldIndicator): boolean {
    return other.#kind === this.#kind && other.#closed === this.#closed;
  }

  override toDOM(view: EditorView): HTMLElement {
    const button = document.createElement('button');
    button.type = 'button';
    button.tabIndex = -1;
    button.className = `cvl-fold-indicator cvl-fold-${this.#kind}`;
    button.classList.toggle('cvl-fold-closed', this.#closed);
    button.ariaLabel = this.#closed ? 'Unfold' : 'Fold';
    // Only that there is more to read belongs to what the line says.
    button.ariaHidden = String(!this.#closed);
    button.append(lineIcon(lucideChevronDown, 14));
    button.addEventListener('mousedown', (event) => {
      event.preventDefault();
      // Looked up at the press, since a button kept through eq may have moved with the text.
      if (event.button === 0) toggleFold(view, view.state.doc.lineAt(view.posAtDOM(button)));
    });
    return button;
  }
}

/** As the stylesheet names them: a mark that hangs beside the text needs the button further out. */
const kindOf = (name: string): string => {
  const heading = /^(?:ATX|Setext)Heading([1-4])/.exec(name);
  // "ATXHeading2" gives h2, while "ATXHeading5" fits neither the pattern nor the table and ends as
  // plain heading.
  return heading ? `h${heading[1]}` : ({ ListItem: 'item', Blockquote: 'callout' }[name] ?? 'heading');
};

/** Buttons in the margin of what can be folded. */
export const foldIndicators = visibleDecorations(
  (view) => {
    const { state } = view;
    const found: Range<Decoration>[] = [];
    for (const line of visibleLines(view, { from: 0, to: state.doc.length })) {
      const block = foldableBlock(state, line);
      if (!block) continue;
      const closed = foldBelow(state, line) !== null;
      found.push(
        Decoration.widget({ widget: new FoldIndicator(kindOf(block.name), closed), side: -1 }).range(line.from),
      );
    }
    return Decoration.set(found, true);
  },
  {
    // Folding leaves the text as it is, so a change of these two has to be noticed here, by
    // identity.
    changes: ({ startState, state }) =>
      foldedRanges(startState) !== foldedRanges(state) || startState.facet(foldKinds) !== state.facet(foldKinds),
  },
);
