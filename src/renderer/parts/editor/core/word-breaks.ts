import type { Extension, Range } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate, WidgetType } from '@codemirror/view';

/** Shorter lines are laid out in no time. */
const LONG = 2000;
const PIECE = 300;
/** As much text as it takes to see where its words begin. */
const WORDS = 60;

const WITHOUT_BLANKS = new RegExp(`[^\\s\\0-\\x7f]{${2 * PIECE},}`, 'gu');
const words = new Intl.Segmenter(undefined, { granularity: 'word' });

class WordBreak extends WidgetType {
  override eq(): boolean {
    return true;
  }

  override toDOM(view: EditorView): HTMLElement {
    return view.dom.ownerDocument.createElement('wbr');
  }
}
const wordBreak = Decoration.widget({ widget: new WordBreak() });

/** A place between two words near the start of a text, as its distance from there; null where it has none. */
export function betweenWords(text: string): number | null {
  let wasWord = false;
  for (const { index, isWordLike = false } of words.segment(text)) {
    // The first words may be parts of some.
    if (wasWord && isWordLike && index > WORDS / 3) return index;
    wasWord = isWordLike;
  }
  return null;
}

function breaksIn({ state, visibleRanges, viewportLineBlocks }: EditorView, before: DecorationSet): DecorationSet {
  if (!viewportLineBlocks.some(({ length }) => length > LONG)) return Decoration.none;
  const breaks: Range<Decoration>[] = [];
  for (const { from, to } of visibleRanges) {
    for (const run of state.sliceDoc(from, to).matchAll(WITHOUT_BLANKS)) {
      const end = from + run.index + run[0].length;
      for (let at = from + run.index; at + 2 * PIECE < end;) {
        // What stands stays: a piece that is as it was needs no new layout.
        let next: number | null = null;
        before.between(at + 1, at + 2 * PIECE, (position) => {
          next = position;
          return false;
        });
        if (next === null) {
          const place = betweenWords(state.sliceDoc(at + PIECE, at + PIECE + WORDS));
          next = place === null ? null : at + PIECE + place;
        }
        if (next !== null) breaks.push(wordBreak.range(next));
        at = next ?? at + PIECE;
      }
    }
  }
  return Decoration.set(breaks);
}

/**
 * Thai, Khmer or Japanese words stand without blanks. For each line of a paragraph the browser looks for them in a
 * dictionary, all the way to the next blank, which takes half a minute where there is none in a long text. So it is told
 * of some places where a word ends.
 */
export const wordBreaks: Extension = ViewPlugin.define(
  (view) => ({
    decorations: breaksIn(view, Decoration.none),
    update({ docChanged, viewportChanged, changes, view: now }: ViewUpdate) {
      if (docChanged) this.decorations = this.decorations.map(changes);
      if (viewportChanged || (docChanged && changes.newLength - changes.length > PIECE))
        this.decorations = breaksIn(now, this.decorations);
    },
  }),
  { decorations: (plugin) => plugin.decorations },
);
