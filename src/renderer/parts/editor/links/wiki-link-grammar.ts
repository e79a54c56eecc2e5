/*
 * Adds wiki links to the Markdown grammar. Its inline parser runs before the one for ordinary
 * links, tries parseLink at "[[" or at the brackets after a "!", and returns -1 to leave the text
 * to other parsers. A link becomes a WikiLink node with its marks, target and alias as children.
 */
import { tags } from '@lezer/highlight';
import type { InlineContext, MarkdownConfig } from '@lezer/markdown';

const EXCLAMATION = 33;
const OPEN = 91;

/** Links to pages: "[[target]]" and "[[target|alias]]", on one line. */
export const wikiLinkGrammar: MarkdownConfig = {
  defineNodes: [
    { name: 'WikiLink', style: { 'WikiLink/...': tags.link } },
    { name: 'WikiLinkMark', style: tags.processingInstruction },
    { name: 'WikiLinkTarget', style: tags.url },
    { name: 'WikiLinkAlias', style: tags.emphasis },
  ],
  parseInline: [
    {
      name: 'WikiLink',
      before: 'Link',
      parse(context, next, position) {
        if (next === OPEN) return parseLink(context, position);
        // An embed: its "!" is mere text, but the grammar would take it for the start of a picture.
        return next === EXCLAMATION && context.char(position + 1) === OPEN ? parseLink(context, position + 1) : -1;
      },
    },
  ],
};

function parseLink(context: InlineContext, start: number): number {
  if (context.char(start + 1) !== OPEN) return -1;
  const body = start + 2;
  // Positions count from the start of the document, but context.text starts at context.offset.
  // With no "]]" the search gives -1 and the length falls below zero; "[[]]" gives 0. Both are
  // turned down next.
  const length = context.text.indexOf(']]', body - context.offset) + context.offset - body;
  if (length <= 0) return -1;
  const text = context.slice(body, body + length);
  if (text.includes('\n')) return -1;

  const end = body + length;
  // Without a bar this is body - 1, which the test below takes to mean no alias.
  const bar = body + text.indexOf('|');
  const mark = (from: number, to: number) => context.elt('WikiLinkMark', from, to);
  const content =
    bar < body
      ? [context.elt('WikiLinkTarget', body, end)]
      : [context.elt('WikiLinkTarget', body, bar), mark(bar, bar + 1), context.elt('WikiLinkAlias', bar + 1, end)];
  // An empty side gets no node: "[[a|]]" has a target and a bar, but no alias.
  const children = [mark(start, body), ...content.filter(({ from, to }) => from < to), mark(end, end + 2)];
  return context.addElement(context.elt('WikiLink', start, end + 2, children));
}
