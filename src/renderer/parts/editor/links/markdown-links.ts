import { syntaxTree } from '@codemirror/language';
import type { EditorState, Extension, Range } from '@codemirror/state';
import { Decoration } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import type { EditorContext } from '../options.ts';
import { isRevealed } from '../preview/reveal.ts';
import { visibleDecorations } from '../preview/visible.ts';
import { normalizeLinkUrl } from './addresses.ts';
import { readInlineLink } from './inline-link.ts';
import { LinkWidget } from './link-widget.ts';
import { styledText } from './styled-text.ts';

type Context = Pick<EditorContext, 'onLinkClick' | 'resolveImage'>;
type Draw = (state: EditorState, node: SyntaxNode, context: Context) => readonly Range<Decoration>[];

const hidden = Decoration.replace({});
const NOT_BARE = new Set(['Link', 'Image', 'LinkReference']);

const drawLink: Draw = (state, node, { onLinkClick, resolveImage }) => {
  const { from, to } = node;
  const { label, address } = readInlineLink(state, node) ?? {};
  if (!label || label.from === label.to || isRevealed(state, from, to)) return [];
  const lastLine = state.doc.lineAt(label.to);
  if (lastLine.to < to) return [];
  // A picture that leads somewhere stays a picture.
  if (node.getChild('Image')) return resolveImage ? [hidden.range(from, label.from), hidden.range(label.to, to)] : [];

  const url = address ? state.sliceDoc(address.from, address.to) : '';
  const draw = (start: number, end: number, textFrom: number, textTo: number): Range<Decoration> => {
    const widget = new LinkWidget(styledText(state, textFrom, textTo), url, onLinkClick);
    return Decoration.replace({ widget }).range(start, end);
  };
  // What is drawn here may not go over a line break, so each line of a label is a link of its own.
  const links: Range<Decoration>[] = [];
  for (let start = from, text = label.from; ;) {
    const line = state.doc.lineAt(start);
    if (line.number === lastLine.number) return [...links, draw(start, to, text, label.to)];
    links.push(draw(start, line.to, text, line.to));
    start = text = line.to + 1;
  }
};

const drawAddress: Draw = (state, node, { onLinkClick }) => {
  const url = NOT_BARE.has(node.parent?.name ?? '') ? null : normalizeLinkUrl(state.sliceDoc(node.from, node.to));
  const { from, to } = node.parent?.name === 'Autolink' ? node.parent : node;
  if (url === null || isRevealed(state, from, to)) return [];
  const widget = new LinkWidget(styledText(state, node.from, node.to), url, onLinkClick);
  return [Decoration.replace({ widget }).range(from, to)];
};

/** Shows links as their labels, and lets them be followed. */
export const markdownLinks = (context: Context): Extension =>
  visibleDecorations(({ state, visibleRanges }) => {
    const found: Range<Decoration>[] = [];
    for (const { from, to } of visibleRanges) {
      syntaxTree(state).iterate({
        from,
        to,
        enter({ name, node }) {
          if (name === 'Link') found.push(...drawLink(state, node, context));
          else if (name === 'URL') found.push(...drawAddress(state, node, context));
          return name !== 'Link';
        },
      });
    }
    return Decoration.set(found, true);
  });
