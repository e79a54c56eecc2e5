import type { MarkdownConfig } from '@lezer/markdown';

const LONG = 20_000;
/** The line below a table's first one. */
const TABLE = /^[^\n]*\n[ \t\r|:-]*-[ \t\r|:-]*(?:\n|$)/;

/**
 * A log without blank lines is a single paragraph. All its brackets would be held against each other, which takes the
 * window minutes, so that such a paragraph ends at the next line.
 */
export const longParagraphs: MarkdownConfig = {
  parseBlock: [
    { name: 'LongParagraph', endLeaf: (_context, _line, { content }) => content.length > LONG && !TABLE.test(content) },
  ],
};
