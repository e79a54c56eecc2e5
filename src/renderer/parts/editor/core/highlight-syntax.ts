/*
 * Teaches the Markdown parser to read text between double equals signs as a highlight, with its
 * own tag for styling.
 */
import { Tag, tags } from '@lezer/highlight';
import type { DelimiterType, MarkdownConfig } from '@lezer/markdown';

export const highlightTag = Tag.define('cvlHighlight');

const EQUALS = 61;
const DELIMITER: DelimiterType = { resolve: 'Highlight', mark: 'HighlightMark' };
/**
 * The empty string counts as space, which covers the start and end of the parsed text.
 */
const SPACE = /^$|\s/;
const PUNCTUATION = /[\p{P}\p{S}]/u;

/** Text between two "==". */
export const highlightSyntax: MarkdownConfig = {
  defineNodes: [
    { name: 'Highlight', style: { 'Highlight/...': highlightTag } },
    { name: 'HighlightMark', style: tags.processingInstruction },
  ],
  parseInline: [
    {
      name: 'Highlight',
      after: 'Emphasis',
      parse(context, next, position) {
        const end = position + 2;
        // Of three signs in a row the first stays text, and the other two are tried at the next
        // position.
        if (next !== EQUALS || context.char(position + 1) !== EQUALS || context.char(end) === EQUALS) return -1;
        const before = context.slice(position - 1, position);
        const after = context.slice(end, end + 1);
        const [spaceBefore, spaceAfter] = [SPACE.test(before), SPACE.test(after)];
        const [signBefore, signAfter] = [PUNCTUATION.test(before), PUNCTUATION.test(after)];
        // In `5 == 6` the spaces prevent both opening and closing; in `a==(b)` the bracket after a
        // letter prevents opening.
        const canOpen = !spaceAfter && (!signAfter || spaceBefore || signBefore);
        const canClose = !spaceBefore && (!signBefore || spaceAfter || signAfter);
        return context.addDelimiter(DELIMITER, position, end, canOpen, canClose);
      },
    },
  ],
};
