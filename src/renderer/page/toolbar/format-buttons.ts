import { menuTargetItems } from '@corvelane/shared/menu-template';
import { formatChord } from '../../app/commands/chords.ts';

interface FormatButton {
  /** Of the command, and of the format that the button shows. */
  readonly key: string;
  readonly title: string;
  readonly icon?: string;
  /** Stands in place of an icon. */
  readonly text?: string;
  readonly shortcut?: string;
}

const icon = (key: string, name: string, title: string): FormatButton => ({
  key,
  title,
  icon: name,
  ...shortcutOf(key),
});
const heading = (level: number): FormatButton => ({ key: `h${level}`, title: `Heading ${level}`, text: `H${level}` });

/** From left to right, in groups. */
export const FORMAT_BUTTONS: readonly (readonly FormatButton[])[] = [
  [icon('undo', 'lucideUndo2', 'Undo'), icon('redo', 'lucideRedo2', 'Redo')],
  [heading(1), heading(2), heading(3)],
  [
    icon('bold', 'lucideBold', 'Bold'),
    icon('italic', 'lucideItalic', 'Italic'),
    icon('strike', 'lucideStrikethrough', 'Strikethrough'),
    icon('highlight', 'lucideHighlighter', 'Highlight'),
    icon('code', 'lucideCode', 'Inline code'),
    icon('link', 'lucideLink', 'Link'),
    icon('clear', 'lucideRemoveFormatting', 'Clear formatting'),
  ],
  [
    icon('ul', 'lucideList', 'Bullet list'),
    icon('ol', 'lucideListOrdered', 'Numbered list'),
    icon('task', 'lucideListChecks', 'Task list'),
    icon('quote', 'lucideTextQuote', 'Quote'),
  ],
  [
    icon('codeblock', 'lucideSquareCode', 'Code block'),
    icon('table', 'lucideTable', 'Table'),
    icon('callout', 'lucideInfo', 'Callout'),
    icon('math', 'lucideSigma', 'Math block'),
    icon('mermaid', 'lucideWorkflow', 'Mermaid diagram'),
    icon('image', 'lucideImage', 'Insert image'),
    icon('embed', 'lucideFileStack', 'Embed a page'),
    icon('hr', 'lucideMinus', 'Divider'),
  ],
];

/** The keys that the application menu names for the same thing. */
function shortcutOf(key: string): { shortcut?: string } {
  const item = menuTargetItems.find((target) => 'action' in target && target.action === key);
  return item?.chord ? { shortcut: formatChord(item.chord) } : {};
}
