import type { MarkdownConfig } from '@lezer/markdown';

/** No mark and no address begins in these, and no line break: that takes a second blank or the line's end. */
const PLAIN_WORDS = /(?:\p{L}{1,64},? (?=\S)){1,64}/uy;

/**
 * Passes over plain words in one step. A paragraph is read anew for each key typed in it, and every rule of the grammar
 * would be asked about each of their letters.
 */
export const plainWords: MarkdownConfig = {
  parseInline: [
    {
      name: 'PlainWords',
      before: 'Escape',
      parse({ text, offset }, _next, position) {
        PLAIN_WORDS.lastIndex = position - offset;
        return PLAIN_WORDS.test(text) ? PLAIN_WORDS.lastIndex + offset : -1;
      },
    },
  ],
};
