import { EditorSelection, EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownLanguage } from '../core/markdown-language.ts';
import { activeFormats } from './active-formats.ts';
import { clearFormatting } from './clear-formatting.ts';
import type { Edit } from './edit.ts';
import { highlightIn, removeHighlights, toggleHighlight } from './highlight.ts';
import {
  insertCallout,
  insertCodeBlock,
  insertDiagram,
  insertEmbed,
  insertLink,
  insertMath,
  insertRule,
} from './inserts.ts';
import { toggleHeading, toggleLines } from './line-formats.ts';
import { toggleFormat } from './toggle-format.ts';

/** A text with its selection: ‹ to ›, or ¦ for a cursor. */
function stateOf(marked: string): EditorState {
  const doc = marked.replace(/[‹›¦]/g, '');
  const ranges = [...marked.matchAll(/‹([^›]*)›|¦/g)].map((match, index, all) => {
    const before = all.slice(0, index).reduce((marks, [text]) => marks + (text === '¦' ? 1 : 2), 0);
    const from = match.index - before;
    return EditorSelection.range(from, from + (match[1]?.length ?? 0));
  });
  return EditorState.create({
    doc,
    selection: EditorSelection.create(ranges),
    extensions: [markdownLanguage, EditorState.allowMultipleSelections.of(true)],
  });
}

function marked({ doc, selection }: EditorState): string {
  let text = doc.toString();
  for (const { from, to, empty } of selection.ranges.toReversed())
    text = text.slice(0, from) + (empty ? '¦' : `‹${text.slice(from, to)}›`) + text.slice(to);
  return text;
}

function after(edit: Edit, before: string): string | null {
  const state = stateOf(before);
  const spec = edit(state);
  return spec && marked(state.update(spec).state);
}

const bold = toggleFormat('StrongEmphasis');
const italic = toggleFormat('Emphasis');
const code = toggleFormat('InlineCode');

test.each<[string, Edit, string, string | null]>([
  ['wraps a selection', bold, 'a ‹word› here', 'a **‹word›** here'],
  ['leaves blanks at the ends outside', bold, 'a‹ word ›here', 'a **‹word›** here'],
  ['unwraps a selection inside the marks', bold, 'a **‹word›**', 'a ‹word›'],
  ['unwraps a selection with its marks', bold, 'a ‹**word**›', 'a ‹word›'],
  ['joins with what is bold already', bold, '**one** ‹two›', '**one** **‹two›**'],
  ['makes one span of a partly bold text', bold, '**o‹ne** two›', '**o‹ne two›**'],
  ['joins with a bold neighbour', bold, '**one**‹two›', '**one‹two›**'],
  [
    'formats each item behind its mark',
    bold,
    '‹- one\n- [ ] two\n\n> three›',
    '- **‹one**\n- [ ] **two**\n\n> **three›**',
  ],
  ['leaves a callout its header', italic, '‹> [!note] Title›', '> [!note] *‹Title›*'],
  ['unformats only where all is formatted', bold, '‹**one**\ntwo›', '**‹one**\n**two›**'],
  ['formats several selections', bold, '‹one› ‹two›', '**‹one›** **‹two›**'],
  ['leaves code alone', bold, '```\n‹code›\n```', null],
  ['formats inside a cell', bold, '| a | b |\n|---|---|\n| ‹one› | two |', '| a | b |\n|---|---|\n| **‹one›** | two |'],
  ['does not format across cells', bold, '| a | b |\n|---|---|\n| ‹one | two› |', null],

  ['formats the word at a cursor', bold, 'a wo¦rd', 'a **wo¦rd**'],
  ['keeps the cursor at the end of a word', bold, 'a word¦', 'a **word¦**'],
  ['opens a pair where there is no word', bold, 'a ¦', 'a **¦**'],
  ['takes an empty pair back', bold, 'a **¦**', 'a ¦'],
  ['steps out of a format at its end', bold, '**word¦** on', '**word**¦ on'],
  ['unformats around a cursor', code, 'a `wo¦rd`', 'a wo¦rd'],
  ['takes a link as one word', italic, '[text](https://ex¦ample.com)', '*[text](https://ex¦ample.com)*'],
  ['formats a word in a cell that ends there', bold, '| a¦ |\n|---|', '| **a¦** |\n|---|'],

  ['highlights', toggleHighlight, '‹word›', '==‹word›=='],
  ['removes a highlight of any colour', toggleHighlight, '==🔴w‹or›d==', 'w‹or›d'],
  ['colours a highlight', highlightIn('red'), '==w‹or›d==', '==🔴w‹or›d=='],
  ['changes a colour', highlightIn('blue'), '==🔴wo¦rd==', '==🔵wo¦rd=='],
  ['takes the colour away', highlightIn(null), '==🔴w‹or›d==', '==w‹or›d=='],
  ['highlights lines in a colour', highlightIn('green'), '‹- one\n- two›', '- ==🟢‹one==\n- ==🟢two›=='],
  ['opens a highlight at a cursor', highlightIn('red'), 'a ¦', 'a ==🔴¦=='],
  ['has no highlight to remove', removeHighlights, 'a ‹word›', null],

  ['clears all formats of a line', clearFormatting, '## *a* ¦**b ~~c~~** ==🔴d== `e` [f](g)', 'a ¦b c d e [f](g)'],
  ['clears an underlined heading', clearFormatting, 'Ti¦tle\n===\ntext', 'Ti¦tle\ntext'],
  ['clears only what is selected', clearFormatting, '**a** ‹**b**›', '**a** ‹b›'],
  ['has nothing to clear', clearFormatting, '- pl¦ain [f](g)', null],

  ['makes a heading', toggleHeading(2), 'Ti¦tle', '## Ti¦tle'],
  ['changes a level', toggleHeading(1), '## Ti¦tle', '# Ti¦tle'],
  ['makes a heading plain', toggleHeading(2), '## Ti¦tle', 'Ti¦tle'],
  ['rewrites an underlined heading', toggleHeading(2), 'A ‹long\ntitle\n===›', '## A long title¦'],
  ['makes an underlined heading plain', toggleHeading(1), 'Ti¦tle\n===', 'Ti¦tle'],

  ['makes bullets', toggleLines('ul'), '‹one\n- two›', '- ‹one\n- two›'],
  ['removes bullets', toggleLines('ul'), '‹- one\n* two›', '‹one\ntwo›'],
  ['makes a task of a bullet', toggleLines('task'), '  - o¦ne', '  - [ ] o¦ne'],
  ['makes a bullet of a task', toggleLines('ul'), '- [x] o¦ne', '- o¦ne'],
  ['numbers lines', toggleLines('ol'), '‹one\ntwo›', '1. ‹one\n1. two›'],
  ['quotes blank lines too', toggleLines('quote'), '‹one\n\ntwo›', '> ‹one\n> \n> two›'],
  ['begins an item on a blank line', toggleLines('task'), '¦', '- [ ] ¦'],

  ['inserts a code block', insertCodeBlock, '¦', '```\n¦```\n'],
  ['puts the selection in a code block', insertCodeBlock, '‹a›', '```\n¦a\n```\n'],
  ['begins a code block on a line of its own', insertCodeBlock, 'text¦', 'text\n```\n¦```\n'],
  ['fences what has a fence', insertCodeBlock, '‹```›', '````\n¦```\n````\n'],
  ['inserts a divider', insertRule, 'te¦xt', 'text\n\n---\n¦'],
  ['links a selection', insertLink, 'a ‹word›', 'a [word](‹url›)'],
  ['inserts a link', insertLink, '¦', '[link text](‹url›)'],
  ['inserts an embed', insertEmbed, 'a ¦', 'a ![[¦]]'],
  ['inserts a callout', insertCallout('tip'), '¦', '> [!tip] ¦'],
  ['keeps the next line out of a callout', insertCallout('note'), 'o¦ne\ntwo', 'one\n\n> [!note] ¦\n\ntwo'],
  ['inserts a formula', insertMath, ' ¦', '$$\n¦\n$$'],
  ['inserts a diagram', insertDiagram, '¦', '```mermaid\nflowchart TD\n  ¦\n```'],
])('%s', (_name, edit, before, expected) => expect(after(edit, before)).toBe(expected));

test.each([
  ['## A **b¦old** one', 'h2 bold'],
  ['Underlined¦\n---', 'h2'],
  ['- [x] ==🔴a *b¦*==', 'task italic highlight highlight:red'],
  ['1. ==a¦==', 'ol highlight highlight:default'],
  ['> [a¦](b) `c`', 'quote link'],
  ['```\na¦\n```', 'codeblock'],
  ['* a `b¦`', 'ul code'],
  ['~~a~~ b¦', ''],
])('knows the formats at the cursor in %j', (text, expected) =>
  expect([...activeFormats(stateOf(text))].toSorted()).toEqual(expected.split(' ').filter(Boolean).toSorted()),
);
