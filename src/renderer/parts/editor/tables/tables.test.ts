import { markdown } from '@codemirror/lang-markdown';
import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { GFM } from '@lezer/markdown';
import { expect, test } from 'vitest';
import { markdownLanguage } from '../core/markdown-language.ts';
import { align, type Change, CHANGES, fill } from './change-table.ts';
import { readCells } from './copied-cells.ts';
import { mergeTyping } from './merge-typing.ts';
import { tableGrammar } from './table-grammar.ts';
import { changeTable, NEW_TABLE, readTable, type Table, tablesIn, tableText } from './table.ts';

function open(doc: string): EditorState {
  const state = EditorState.create({ doc, extensions: markdownLanguage });
  ensureSyntaxTree(state, doc.length, 10_000); // a busy machine has no time for it at once
  return state.update({}).state;
}
const tablesOf = (state: EditorState): Table[] =>
  tablesIn(state, 0, state.doc.length + 1).map((node) => readTable(state, node));

test('reads tables of every form', () => {
  const state = open(`
Name|Age
:--|--:
Ann|41|more

> | a \\| b |  | c |
> |:-:|---|---|
> | 1 |

- | x |
  |---|
`);
  expect(tablesOf(state)).toEqual([
    {
      alignments: ['left', 'right', null],
      rows: [
        ['Name', 'Age', ''],
        ['Ann', '41', 'more'],
      ],
    },
    {
      alignments: ['center', null, null],
      rows: [
        ['a | b', '', 'c'],
        ['1', '', ''],
      ],
    },
    { alignments: [null], rows: [['x']] },
  ]);
});

test.each<[string, Table]>([
  ['nothing', NEW_TABLE],
  [
    'bars and backslashes',
    {
      alignments: [null, 'left'],
      rows: [
        ['a|b', 'C:\\'],
        ['', 'a\\\\|b'],
        ['|', '`|`'],
      ],
    },
  ],
  ['one column', { alignments: ['right'], rows: [['a'], [''], ['c']] }],
])('reads %s as it was written', (_name, table) => {
  expect(tablesOf(open(`text\n\n${tableText(table)}\n\ntext`))).toEqual([table]);
});

test('writes line breaks as blanks, and an escaped bar as it is', () => {
  const rows = [['two\n lines '], ['a\\|b']];
  expect(tableText({ alignments: [null], rows })).toBe('| two lines |\n| --- |\n| a\\|b |');
});

test('changes only the table, and leaves each line in its quote or list', () => {
  const doc = '> Intro\n>\n> |a|b|\n> |--|--|\n> |1|2|\n>\n> **End**';
  const state = open(doc);
  const [node] = tablesIn(state, 0, doc.length);
  const table = readTable(state, node!);
  expect(changeTable(state, node!, table)).toBeNull();
  const changes = changeTable(state, node!, { ...table, rows: table.rows.with(1, ['1', 'two']) })!;
  expect(state.update({ changes }).newDoc.toString()).toBe(
    '> Intro\n>\n> | a | b |\n> | --- | --- |\n> | 1 | two |\n>\n> **End**',
  );
});

test('keeps the line endings of a page from Windows', () => {
  const doc = 'Intro\r\n\r\n|a|b|\r\n|--|--|\r\n|1|2|\r\n\r\nEnd\r\n';
  const language = markdown({ extensions: [GFM, tableGrammar] });
  const state = EditorState.create({ doc, extensions: [EditorState.lineSeparator.of('\n'), language] });
  const [node] = tablesIn(state, 0, doc.length);
  const table = readTable(state, node!);
  expect(table).toEqual(grid('a b/1 2'));
  const changes = changeTable(state, node!, { ...table, rows: table.rows.with(1, ['1', 'two']) })!;
  expect(state.update({ changes }).newDoc.toString()).toBe(
    'Intro\r\n\r\n| a | b |\r\n| --- | --- |\r\n| 1 | two |\r\n\r\nEnd\r\n',
  );
});

/** Rows as "a b/1 2", the alignments as the first letters; a dot stands for an empty cell. */
const grid = (text: string, alignments = ''): Table => {
  const rows = text.split('/').map((row) => row.split(' ').map((cell) => (cell === '.' ? '' : cell)));
  const names = { l: 'left', c: 'center', r: 'right' } as const;
  return { rows, alignments: rows[0]!.map((_, column) => names[alignments[column] as 'l'] ?? null) };
};

test.each<[string, Change, [number, number], Table, [number, number]]>([
  ['insertRowAbove', CHANGES.insertRowAbove, [2, 1], grid('a b/1 2/. ./3 4', 'lr'), [2, 1]],
  ['insertRowBelow', CHANGES.insertRowBelow, [2, 1], grid('a b/1 2/3 4/. .', 'lr'), [3, 1]],
  ['insertRowBelow the header', CHANGES.insertRowBelow, [0, 1], grid('a b/. ./1 2/3 4', 'lr'), [1, 1]],
  ['moveRowUp', CHANGES.moveRowUp, [2, 0], grid('a b/3 4/1 2', 'lr'), [1, 0]],
  ['moveRowUp from the top', CHANGES.moveRowUp, [1, 0], grid('a b/1 2/3 4', 'lr'), [1, 0]],
  ['moveRowDown', CHANGES.moveRowDown, [1, 0], grid('a b/3 4/1 2', 'lr'), [2, 0]],
  ['deleteRow', CHANGES.deleteRow, [1, 1], grid('a b/3 4', 'lr'), [1, 1]],
  ['deleteRow at the end', CHANGES.deleteRow, [2, 1], grid('a b/1 2', 'lr'), [1, 1]],
  ['insertColumnLeft', CHANGES.insertColumnLeft, [1, 1], grid('a . b/1 . 2/3 . 4', 'l.r'), [1, 1]],
  ['insertColumnRight', CHANGES.insertColumnRight, [0, 1], grid('a b ./1 2 ./3 4 .', 'lr'), [0, 2]],
  ['moveColumnLeft', CHANGES.moveColumnLeft, [1, 1], grid('b a/2 1/4 3', 'rl'), [1, 0]],
  ['moveColumnRight', CHANGES.moveColumnRight, [1, 0], grid('b a/2 1/4 3', 'rl'), [1, 1]],
  ['deleteColumn', CHANGES.deleteColumn, [1, 1], grid('a/1/3', 'l'), [1, 0]],
  ['fill', fill([['5'], ['6']]), [1, 1], grid('a b/1 5/3 6', 'lr'), [2, 1]],
  ['fill beyond the edges', fill(grid('5 6/7 8').rows), [2, 1], grid('a b ./1 2 ./3 5 6/. 7 8', 'lr'), [3, 2]],
  ['align', align('center'), [1, 0], grid('a b/1 2/3 4', 'cr'), [1, 0]],
  ['align as before', align('left'), [1, 0], grid('a b/1 2/3 4', '.r'), [1, 0]],
])('%s', (_name, change, [row, column], table, [toRow, toColumn]) => {
  expect(change(grid('a b/1 2/3 4', 'lr'), { row, column })).toEqual([table, { row: toRow, column: toColumn }]);
});

test.each([
  [
    '1\t2\r\n3\t',
    [
      ['1', '2'],
      ['3', ''],
    ],
  ],
  ['"two\nlines, ""quoted"""\t"a" b\n5"\t\n', [['two\nlines, "quoted"', '"a" b'], ['5"', ''], ['']]],
])('reads copied cells from %j', (text, rows) => {
  expect(readCells(text)).toEqual(rows);
});

test('the only row gives the focus to the header', () => {
  expect(CHANGES.deleteRow(grid('a b/1 2'), { row: 1, column: 1 })).toEqual([grid('a b'), { row: 0, column: 1 }]);
});

test.each([
  ['another cell changed', 'a b/1 2/3 X', 'a b/9 2/3 4', 'a b/9 2/3 X', [2, 1]],
  ['the same cell changed', 'a b/1 2/3 X', 'a b/1 2/3 9', 'a b/1 2/3 X', [2, 1]],
  ['a row came before', 'a b/1 2/3 X', 'a b/0 0/1 2/3 4', 'a b/0 0/1 2/3 X', [3, 1]],
  ['a row went before', 'a b/1 2/3 X', 'a b/3 4', 'a b/3 X', [1, 1]],
  ['its row went', 'a b/1 2/3 X', 'a b/1 2', 'a b/1 2/3 X', [2, 1]],
  ['a column came before', 'a b/1 2/3 X', 'n a b/8 1 2/9 3 4', 'n a b/8 1 2/9 3 X', [2, 2]],
  ['its column went', 'a b/1 2/3 X', 'a/1/3', 'a b/1 2/3 X', [2, 1]],
  ['rows and columns came', 'a b/1 2/3 X', 'a n b/1 8 2/5 5 5/3 9 4', 'a n b/1 8 2/5 5 5/3 9 X', [3, 2]],
])('typing stays in its cell when %s', (_name, typed, changed, expected, place) => {
  const { table, placeOf } = mergeTyping(grid('a b/1 2/3 4'), grid(typed).rows, grid(changed));
  expect(table).toEqual(grid(expected));
  expect(placeOf({ row: 2, column: 1 })).toEqual({ row: place[0], column: place[1] });
});
