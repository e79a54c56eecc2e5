// What the workspace's pages write beyond common Markdown, as steps over the parsed text.
import { leadingHighlightColor } from '@corvelane/protocol/model/pages/highlights';
import type { Blockquote, Nodes, Parents, PhrasingContent, Root, Text } from 'mdast';
import { calloutHeader } from './callout-header.ts';
import { calloutLook } from './callout-types.ts';
import { wikiLinksIn } from './wiki-links.ts';

type Replace = (children: PhrasingContent[]) => PhrasingContent[];

function eachPhrase(node: Nodes, replace: Replace): void {
  if (!('children' in node)) return;
  for (const child of node.children) eachPhrase(child, replace);
  if (node.children.some(({ type }) => type === 'text')) {
    (node as Parents & { children: PhrasingContent[] }).children = replace(node.children as PhrasingContent[]);
  }
}

const text = (value: string): Text[] => (value ? [{ type: 'text', value }] : []);

/** "[[Plan|the plan]]" names a page by its title or path; what it leads to is looked up when it is clicked. */
export const wikiLinks = () => (tree: Root) =>
  eachPhrase(tree, (children) =>
    children.flatMap((child) => {
      const links = child.type === 'text' ? wikiLinksIn(child.value) : [];
      if (child.type !== 'text' || !links.length) return [child];
      let end = 0;
      const parts = links.flatMap((link): PhrasingContent[] => {
        const before = text(child.value.slice(end, link.start));
        end = link.end;
        const hProperties = { className: ['cvl-wikilink'], 'data-page': link.target };
        return [...before, { type: 'link', url: '', data: { hProperties }, children: text(link.label) }];
      });
      return [...parts, ...text(child.value.slice(end))];
    }),
  );

/** "> [!warning] Title" makes a quote a callout, which names its type where it has no title. */
export const callouts = () => markCallouts;

function markCallouts(node: Nodes): void {
  if (!('children' in node)) return;
  for (const child of node.children) markCallouts(child);
  if (node.type === 'blockquote') markCallout(node);
}

function markCallout(quote: Blockquote): void {
  const [start, ...others] = quote.children;
  const [first, ...following] = start?.type === 'paragraph' ? start.children : [];
  if (first?.type !== 'text') return;
  const header = calloutHeader(`>${first.value.split('\n', 1)[0]}`);
  if (!header) return;
  const { type, length } = header;
  const [title, body] = cutAtLineEnd([...text(first.value.slice(length - 1)), ...following]);
  const name = title.length ? title : text(type.charAt(0).toUpperCase() + type.slice(1));
  quote.data = { hProperties: { className: ['cvl-callout', `cvl-callout-${calloutLook(type).tone}`] } };
  quote.children = [
    { type: 'paragraph', data: { hProperties: { className: ['cvl-callout-title'] } }, children: name },
    ...(body.length ? [{ type: 'paragraph' as const, children: body }] : []),
    ...others,
  ];
}

function cutAtLineEnd(phrases: readonly PhrasingContent[]): [line: PhrasingContent[], rest: PhrasingContent[]] {
  const at = phrases.findIndex((phrase) => phrase.type === 'text' && phrase.value.includes('\n'));
  if (at < 0) return [[...phrases], []];
  const { value } = phrases[at] as Text;
  const end = value.indexOf('\n');
  return [
    [...phrases.slice(0, at), ...text(value.slice(0, end))],
    [...text(value.slice(end + 1)), ...phrases.slice(at + 1)],
  ];
}

const MARK = '==';
type Piece = PhrasingContent | typeof MARK;

/** "==text==", with the marker of a colour right after the opening if it has one. */
export const highlights = () => (tree: Root) =>
  eachPhrase(tree, (children) => {
    const pieces = children.flatMap((child) => (child.type === 'text' ? cutAtMarks(child.value) : [child]));
    if (!pieces.includes(MARK)) return children;
    const done: PhrasingContent[] = [];
    let index = 0;
    while (index < pieces.length) {
      const close = opens(pieces, index) ? pieces.findIndex((_, at) => at > index + 1 && closes(pieces, at)) : -1;
      // Without an end to this one, there is none to any later one either.
      if (close < 0 && opens(pieces, index)) break;
      done.push(
        ...(close < 0 ? asText(pieces.slice(index, index + 1)) : [highlight(asText(pieces.slice(index + 1, close)))]),
      );
      index = Math.max(index, close) + 1;
    }
    return [...done, ...asText(pieces.slice(index))];
  });

const cutAtMarks = (value: string): Piece[] =>
  value.split(/((?<!=)==(?!=))/).flatMap<Piece>((part) => (part === MARK ? [MARK] : text(part)));

const asText = (pieces: readonly Piece[]): PhrasingContent[] =>
  pieces.flatMap((piece) => (piece === MARK ? text(MARK) : [piece]));

const isText = (piece: Piece | undefined): piece is Text => typeof piece === 'object' && piece.type === 'text';

/** A mark opens before a word and closes after one; between blanks it is a comparison. */
function opens(pieces: readonly Piece[], index: number): boolean {
  const next = pieces[index + 1];
  return pieces[index] === MARK && next !== undefined && !(isText(next) && /^\s/.test(next.value));
}
function closes(pieces: readonly Piece[], index: number): boolean {
  const before = pieces[index - 1];
  return pieces[index] === MARK && !(isText(before) && /\s$/.test(before.value));
}

function highlight(children: PhrasingContent[]): PhrasingContent {
  const [first, ...others] = children;
  const color = first?.type === 'text' ? leadingHighlightColor(first.value) : undefined;
  const content = color ? [...text((first as Text).value.slice(color.length)), ...others] : children;
  const hProperties = color ? { className: [`cvl-highlight-${color.name}`] } : {};
  return { type: 'emphasis', data: { hName: 'mark', hProperties }, children: content };
}
