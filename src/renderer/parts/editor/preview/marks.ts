/*
 * Turns Markdown syntax in the visible ranges into decorations. Each syntax node is looked up by
 * name in a table of drawing functions, which add to two lists: ranges that replace text and
 * ranges that only style it. What is revealed keeps its source on show. At the end, overlapping
 * replacements are thinned out, and whatever falls inside a formula is dropped from both lists.
 */
import { syntaxTree } from '@codemirror/language';
import type { EditorState, Extension, Range } from '@codemirror/state';
import { Decoration, type DecorationSet, type EditorView } from '@codemirror/view';
import { leadingHighlightColor } from '@corvelane/protocol/model/pages/highlights';
import { plainText } from '@corvelane/protocol/model/pages/plain-text';
import type { SyntaxNode, SyntaxNodeRef } from '@lezer/common';
import { parseWikiLink } from '../links/parse-wiki-link.ts';
import { isInsideCode } from '../media/inside-code.ts';
import type { EditorContext } from '../options.ts';
import { mathBetween } from './math-ranges.ts';
import { isRevealed } from './reveal.ts';
import { visibleDecorations } from './visible.ts';
import { CheckboxWidget, RuleWidget, WikiLinkWidget } from './widgets.ts';

const hidden = Decoration.replace({});
/** Source that stands in the margin, so that showing it does not move the text beside it. */
const hanging = Decoration.mark({ class: 'cvl-hanging' });
const rule = Decoration.replace({ widget: new RuleWidget() });
const inlineCode = Decoration.mark({ class: 'cvl-inline-code' });
const openInlineCode = Decoration.mark({ class: 'cvl-inline-code cvl-inline-code-open' });

type Context = Pick<EditorContext, 'onWikiLinkClick'>;

/** What is drawn over the text, and what is only dressed. Of two that overlap, the first one found is drawn. */
interface Found {
  readonly replaced: Range<Decoration>[];
  readonly dressed: Range<Decoration>[];
}

type Draw = (state: EditorState, node: SyntaxNode, found: Found, context: Context) => void;

/**
 * Asks about the parent, not the mark itself, so the opening and the closing mark appear and
 * vanish together.
 */
const hideMark: Draw = (state, { parent, from, to }, { replaced }) => {
  if (parent && !isRevealed(state, parent.from, parent.to)) replaced.push(hidden.range(from, to));
};

/** A heading's or a quote's mark, with the spaces after it. */
const hideLeadingMark: Draw = (state, { name, parent, from, to }, { replaced, dressed }) => {
  if (!parent) return;
  const line = state.doc.lineAt(to);
  const after = line.text.slice(to - line.from);
  // In "## Title" the mark ends at 2 and " Title" follows, so the end is 2 + 6 - 5 = 3. Only
  // spaces count, and only on this line.
  const end = to + after.length - after.replace(/^ +/, '').length;
  if (!isRevealed(state, parent.from, parent.to)) replaced.push(hidden.range(from, end));
  else if (from === line.from && end > to) {
    // Nested quote marks hang as one piece: in "> > a" the first mark with its space ends at 2,
    // but the pattern takes 4 characters, so 0 to 4 hangs. The second mark does not begin the line
    // and adds nothing.
    const quotes = name === 'QuoteMark' ? /^(?:> *)+/.exec(line.text)![0].length : 0;
    dressed.push(hanging.range(from, Math.max(end, from + quotes)));
  }
};

const drawTask: Draw = (state, mark, { replaced, dressed }) => {
  // List items without a task box leave here, so their marks stay in the text.
  const marker = mark.parent?.getChild('Task')?.getChild('TaskMarker');
  if (!marker) return;
  // One character past the box, but not past the line: "- [ ] buy" has its marker at 2 to 5 and
  // its text at 6, while a task without text must not swallow the line break.
  const textStart = Math.min(marker.to + 1, state.doc.lineAt(marker.to).to);
  if (isRevealed(state, mark.from, marker.to)) {
    dressed.push(hanging.range(mark.from, textStart));
    return;
  }
  const done = state.sliceDoc(marker.from, marker.to).toLowerCase() === '[x]';
  const task = plainText(state.sliceDoc(textStart, state.doc.lineAt(textStart).to)).trim();
  const box = Decoration.replace({ widget: new CheckboxWidget(done, task) });
  // The two ranges meet without overlapping, 0 to 2 and 2 to 6 in "- [ ] buy", so both survive the
  // check for overlaps.
  replaced.push(hidden.range(mark.from, marker.from), box.range(marker.from, textStart));
};

const DRAW: Readonly<Record<string, Draw>> = {
  HeaderMark: hideLeadingMark,
  QuoteMark: hideLeadingMark,
  EmphasisMark: hideMark,
  HighlightMark: hideMark,
  CodeMark: hideMark,
  ListMark: drawTask,

  Escape(state, { from, to }, { replaced }) {
    // Takes away the backslash alone; the escaped character stays.
    if (!isRevealed(state, from, to)) replaced.push(hidden.range(from, from + 1));
  },

  InlineCode: (state, { from, to }, { dressed }) => {
    dressed.push((isRevealed(state, from, to) ? openInlineCode : inlineCode).range(from, to));
  },

  Highlight(state, { from, to }, { replaced, dressed }) {
    // Past the two characters of the opening mark. A colour sign there picks the class and is
    // itself hidden until the highlight is revealed.
    const start = from + 2;
    const color = leadingHighlightColor(state.sliceDoc(start, start + 2));
    if (!color) return;
    dressed.push(Decoration.mark({ class: `cvl-highlight-${color.name}` }).range(from, to));
    if (!isRevealed(state, from, to)) replaced.push(hidden.range(start, start + color.length));
  },

  HorizontalRule(state, node, { replaced }) {
    // The whole line decides, so a cursor in the spaces beside the rule reveals it too.
    const { from, to } = state.doc.lineAt(node.from);
    if (!isRevealed(state, from, to)) replaced.push(rule.range(node.from, node.to));
  },

  WikiLink(state, { from, to }, { replaced }, { onWikiLinkClick }) {
    if (isRevealed(state, from, to)) return;
    const { target, alias } = parseWikiLink(state.sliceDoc(from, to));
    const widget = new WikiLinkWidget(target, alias ?? target, onWikiLinkClick);
    replaced.push(Decoration.replace({ widget }).range(from, to));
  },
};

/** Hides the marks that only carry syntax, and draws what stands for a rule, a task or a link to a page. */
export const marks = (context: Context): Extension => visibleDecorations((view) => draw(view, context));

function draw({ state, visibleRanges }: EditorView, context: Context): DecorationSet {
  const found: Found = { replaced: [], dressed: [] };
  const enter = (node: SyntaxNodeRef): void => {
    // Names without an entry are passed over, yet their children are still visited, since nothing
    // is returned. That is how marks nested in other text are reached.
    DRAW[node.name]?.(state, node.node, found, context);
  };
  for (const { from, to } of visibleRanges) syntaxTree(state).iterate({ from, to, enter });
  // Signs of a formula mean nothing in Markdown, although the parser takes them for its own.
  const formulas = visibleRanges
    .flatMap(({ from, to }) => mathBetween(state, from, to))
    .filter(({ from, to }) => !isInsideCode(state, from, to));
  // Touching is not overlapping: with a formula from 4 to 9, a range from 6 to 7 goes and one from
  // 9 to 10 stays.
  const isText = (range: Range<Decoration>): boolean =>
    !formulas.some(({ from, to }) => from < range.to && to > range.from);
  return Decoration.set([...withoutOverlaps(found.replaced), ...found.dressed].filter(isText), true);
}

/**
 * Sorted by start, the shorter first on a tie. After 2 to 6 is kept, 4 to 5 is dropped and 6 to 7
 * stays. A node met in two visible ranges is thereby drawn once.
 */
function withoutOverlaps(ranges: readonly Range<Decoration>[]): readonly Range<Decoration>[] {
  let end = -1;
  return ranges
    .toSorted((a, b) => a.from - b.from || a.to - b.to)
    .filter(({ from, to }) => {
      if (from < end) return false;
      end = to;
      return true;
    });
}
