import type { EditorView } from '@codemirror/view';
import {
  lucideBrackets,
  lucideFiles,
  lucideHeading1,
  lucideHeading2,
  lucideHeading3,
  lucideImage,
  lucideInfo,
  lucideLink,
  lucideList,
  lucideListChecks,
  lucideListOrdered,
  lucideMinus,
  lucideSigma,
  lucideSmile,
  lucideSquareCode,
  lucideTable,
  lucideTextQuote,
  lucideTriangleAlert,
  lucideWorkflow,
} from '@ng-icons/lucide';
import { insertTable } from '../commands/insert-table.ts';
import { emojiAtCaret } from './emoji-at-caret.ts';

interface SlashItem {
  readonly label: string;
  readonly detail: string;
  readonly icon: string;
  /** Words that find it beside its label. */
  readonly keywords: string;
  /** A snippet, or what is done at the cursor. */
  readonly insert: string | ((view: EditorView) => void);
}

const item = (
  label: string,
  detail: string,
  icon: string,
  insert: SlashItem['insert'],
  keywords: string,
): SlashItem => ({ label, detail, icon, insert, keywords });

/** In the order in which they are offered. */
export const SLASH_ITEMS: readonly SlashItem[] = [
  item('Heading 1', 'Big section title', lucideHeading1, '# §', 'h1 title'),
  item('Heading 2', 'Section title', lucideHeading2, '## §', 'h2'),
  item('Heading 3', 'Small section title', lucideHeading3, '### §', 'h3'),
  item('Bullet list', 'Plain list', lucideList, '- §', 'ul'),
  item('Numbered list', 'Ordered list', lucideListOrdered, '1. §', 'ol ordered'),
  item('Task list', 'Checkboxes', lucideListChecks, '- [ ] §', 'todo checkbox'),
  item('Quote', 'Pulled-out text', lucideTextQuote, '> §', 'blockquote'),
  item('Code block', 'Monospace, with highlighting', lucideSquareCode, '```§\n\n```', 'fence pre snippet'),
  item('Divider', 'Horizontal rule', lucideMinus, '---\n§', 'hr rule line'),
  item('Table', '3 columns to start', lucideTable, insertTable, 'grid columns'),
  item('Callout', 'Highlighted note block', lucideInfo, '> [!note] §', 'note info aside admonition'),
  item('Warning callout', 'For things that can bite', lucideTriangleAlert, '> [!warning] §', 'warn danger caution'),
  item('Math block', 'Display math, rendered with KaTeX', lucideSigma, '$$\n§\n$$', 'katex latex equation formula'),
  item(
    'Mermaid diagram',
    'Flowcharts, sequences, and more',
    lucideWorkflow,
    '```mermaid\nflowchart TD\n  §\n```',
    'chart graph flowchart sequence diagram',
  ),
  item('Page embed', 'Show another page inside this one', lucideFiles, '![[§]]', 'transclude include embed'),
  item('Wiki link', 'Link to another page', lucideBrackets, '[[§]]', 'page ref'),
  item('Link', 'Link to a URL', lucideLink, '[§]()', 'url web'),
  item('Image', 'Picture by path or URL', lucideImage, '![§]()', 'picture photo'),
  item('Emoji', 'Pick from the full set', lucideSmile, emojiAtCaret, 'smiley face reaction icon'),
];
