import { syntaxTree } from '@codemirror/language';
import { Prec, type Range } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { highlightTree, tagHighlighter, tags } from '@lezer/highlight';
import { frontmatterEnd } from './frontmatter.ts';
import { highlightTag } from './highlight-syntax.ts';

const { function: functionOf, definition } = tags;

/** Names what the text is; the stylesheet says how that looks. */
export const textNames = tagHighlighter([
  { tag: tags.heading1, class: 'cvl-h1' },
  { tag: tags.heading2, class: 'cvl-h2' },
  { tag: tags.heading3, class: 'cvl-h3' },
  { tag: tags.heading4, class: 'cvl-h4' },
  { tag: tags.strong, class: 'cvl-strong' },
  { tag: tags.emphasis, class: 'cvl-emphasis' },
  { tag: tags.strikethrough, class: 'cvl-strikethrough' },
  { tag: highlightTag, class: 'cvl-highlight' },
  { tag: tags.monospace, class: 'cvl-monospace' },
  { tag: [tags.processingInstruction, tags.contentSeparator], class: 'cvl-syntax' },
  { tag: [tags.url, tags.link], class: 'cvl-address' },

  { tag: [tags.keyword, tags.modifier, tags.self], class: 'cvl-code-keyword' },
  { tag: [tags.string, tags.regexp, tags.character, tags.attributeValue], class: 'cvl-code-string' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom], class: 'cvl-code-number' },
  { tag: tags.comment, class: 'cvl-code-comment' },
  { tag: [functionOf(tags.variableName), functionOf(tags.propertyName), tags.labelName], class: 'cvl-code-function' },
  { tag: [tags.typeName, tags.className, tags.namespace, tags.tagName], class: 'cvl-code-type' },
  { tag: tags.operator, class: 'cvl-code-operator' },
  { tag: [tags.propertyName, tags.attributeName, definition(tags.propertyName)], class: 'cvl-code-property' },
]);

const frontmatter = Decoration.mark({ class: 'cvl-frontmatter' });
const marks = new Map<string, Decoration>();
function markOf(name: string): Decoration {
  let mark = marks.get(name);
  if (!mark) marks.set(name, (mark = Decoration.mark({ class: name })));
  return mark;
}

/** Goes to the blocks on screen directly: the way there from the start of the page is as long as the page. */
function dress({ state, visibleRanges }: EditorView): DecorationSet {
  const dressed: Range<Decoration>[] = [];
  const { topNode } = syntaxTree(state);
  // To the parser the frontmatter is a rule and a heading.
  const textStart = frontmatterEnd(state.doc);
  if (textStart) dressed.push(frontmatter.range(0, textStart));
  for (const { from: first, to } of visibleRanges) {
    const from = Math.max(first, textStart);
    for (let block = topNode.childAfter(from); block && block.from < to; block = block.nextSibling) {
      const { from: start, tree } = block;
      const put = (markFrom: number, markTo: number, name: string): void =>
        void dressed.push(markOf(name).range(start + markFrom, start + markTo));
      if (tree) highlightTree(tree, textNames, put, Math.max(0, from - start), Math.min(tree.length, to - start));
    }
  }
  return Decoration.set(dressed);
}

export const textStyle = Prec.high(
  ViewPlugin.define(
    (view) => ({
      decorations: dress(view),
      update({ docChanged, viewportChanged, startState, state, changes, view: now }: ViewUpdate) {
        const tree = syntaxTree(state);
        if (!docChanged && !viewportChanged && tree === syntaxTree(startState)) return;
        // Until the parser is back here, the text keeps its look.
        const behind = tree.length < now.viewport.to && tree.length < state.doc.length && !viewportChanged;
        this.decorations = behind ? this.decorations.map(changes) : dress(now);
      },
    }),
    { decorations: (plugin) => plugin.decorations },
  ),
);
