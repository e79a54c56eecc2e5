import type { MarkdownConfig } from '@lezer/markdown';

/** No mark and no address begins in these, and no line break: that takes a second blank or the line's end. */
const PLAIN_WORDS = /(?:\p{L}{1,64},? (?=\S)){1,64}/uy;
/** Nothing else means anything to the grammar. Many scripts have no blanks between words. */
const BEYOND_ASCII = /[^\0-\x7f]+/y;

/**
 * Passes over plain words in one step. A paragraph is read anew for each key typed in it, and every rule of the grammar
 * would be asked about each of their letters.
 */
export const plainWords: MarkdownConfig = {
  parseInline: [
    {
      name: 'PlainWords',
      before: 'Escape',
      parse({ text, offset }, next, position) {
        const words = next > 0x7f ? BEYOND_ASCII : PLAIN_WORDS;
        words.lastIndex = position - offset;
        return words.test(text) ? words.lastIndex + offset : -1;
      },
    },
  ],
};
