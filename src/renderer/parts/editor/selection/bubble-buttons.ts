/*
 * Lists the buttons of the formatting toolbar as plain data: the outer array holds the groups, the
 * inner ones their buttons in the order shown. The bubble runs the command under a button's `key`
 * and marks the button while that key is among the active formats.
 */
import {
  lucideBold,
  lucideCode,
  lucideHighlighter,
  lucideItalic,
  lucideLink,
  lucideList,
  lucideListTodo,
  lucideStrikethrough,
  lucideTextQuote,
} from '@ng-icons/lucide';

interface BubbleButton {
  readonly title: string;
  /** Of the command, and of the format that the button shows. */
  readonly key: string;
  /** An icon, or a few letters. */
  readonly face: string;
}

/**
 * Keys have to be unique across the groups, because the bubble keeps its buttons in one map by
 * key.
 */
export const BUBBLE_BUTTONS: readonly (readonly BubbleButton[])[] = [
  [
    { title: 'Bold', key: 'bold', face: lucideBold },
    { title: 'Italic', key: 'italic', face: lucideItalic },
    { title: 'Strikethrough', key: 'strike', face: lucideStrikethrough },
    { title: 'Highlight', key: 'highlight', face: lucideHighlighter },
    { title: 'Inline code', key: 'code', face: lucideCode },
  ],
  [
    { title: 'Heading 1', key: 'h1', face: 'H1' },
    { title: 'Heading 2', key: 'h2', face: 'H2' },
    { title: 'Heading 3', key: 'h3', face: 'H3' },
  ],
  [
    { title: 'Bullet list', key: 'ul', face: lucideList },
    { title: 'Task list', key: 'task', face: lucideListTodo },
    { title: 'Quote', key: 'quote', face: lucideTextQuote },
  ],
  [{ title: 'Link', key: 'link', face: lucideLink }],
];
