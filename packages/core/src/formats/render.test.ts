/*
 * Checks that documents made from Markdown and CSV carry the right structure and give their text
 * back when read again, and which paths refuse to be written. Block parsing is tested alone first;
 * the written files are then opened with `extractBytes` or the spreadsheet reader.
 */
import { read } from '@e965/xlsx';
import { strFromU8, unzipSync } from 'fflate';
import { describe, expect, it } from 'vitest';
import { extractBytes, irreplaceableReason, officeTargetFor, renderOffice, unwritableReason } from './index.ts';
import { parseBlocks } from './markdown-blocks.ts';

/**
 * Joined with Windows line ends, so the parser must cope with them. Seven hashes are one too many
 * for a heading, so the last line joins the paragraph before it.
 */
const MARKDOWN = [
  '## Plan',
  '- buy **milk**',
  '2) then',
  '> said',
  '```ts',
  'a < b;',
  '  c();',
  '```',
  'one',
  '  two ',
  '####### seven',
].join('\r\n');

describe('word-processor documents from Markdown', () => {
  it('reads blocks', () => {
    const blocks = parseBlocks(MARKDOWN).map(({ kind, text, level }) => [kind, text, level]);
    expect(blocks).toEqual([
      ['heading', 'Plan', 2],
      ['bullet', 'buy **milk**', 0],
      ['numbered', 'then', 0],
      ['quote', 'said', 0],
      ['code', 'a < b;\n  c();', 0],
      ['paragraph', 'one two ####### seven', 0],
    ]);
    // Covers a hash without a space, and a fence that is still open at the end.
    expect(parseBlocks('#tag\n\n```\nopen')).toEqual([
      { kind: 'paragraph', text: '#tag', level: 0 },
      { kind: 'code', text: 'open', level: 0 },
    ]);
  });

  it('gives its text back, and looks like its blocks', async () => {
    const bytes = await renderOffice('docx', `${MARKDOWN}\n\nbad\u0001character`);
    const { text } = await extractBytes('a.docx', bytes);
    expect(text.split('\n\n')).toEqual([
      'Plan',
      'buy milk',
      'then',
      'said',
      'a < b;',
      '  c();',
      'one two ####### seven',
      'badcharacter',
    ]);
    // The order matters here, and the font appears twice because each of the two code lines is a
    // paragraph.
    const xml = strFromU8(unzipSync(bytes)['word/document.xml']!);
    expect(xml).toMatch(/Heading2[^]*IntenseQuote[^]*Courier New[^]*Courier New/);
  });

  it('makes a document without text', async () => {
    expect((await extractBytes('a.docx', await renderOffice('docx', ''))).text).toBe('');
  });
});

describe('spreadsheets from CSV', () => {
  const cellsOf = async (csv: string) => read(await renderOffice('xlsx', csv), { cellStyles: true }).Sheets.Sheet1!;

  it('tells numbers and formulas from text', async () => {
    // The tab in the first line makes tab the delimiter, so `A, B` stays one cell. The blank line
    // is skipped, which puts that cell in A2. A lone `=`, a leading zero and twenty digits all
    // stay text.
    const sheet = await cellsOf('Name\tCount\n\nA, B\t 12 \n=SUM(B2:B3)\t=\n01234\t-1.5e3\n12345678901234567890\t');
    expect([sheet.A2.v, sheet.B2.v, sheet.B3.v, sheet.A4.v, sheet.B4.v, sheet.A5.v]).toEqual([
      'A, B',
      12,
      '=',
      '01234',
      -1500,
      '12345678901234567890',
    ]);
    expect(sheet.A3).toMatchObject({ f: 'SUM(B2:B3)' });
  });

  it('makes columns as wide as their text, within limits', async () => {
    // Three letters need 5 and are raised to 10, a hundred are held at 60, and twenty get 22.
    const sheet = await cellsOf(`abc,${'x'.repeat(100)},${'y'.repeat(20)}`);
    expect(sheet['!cols']?.map((column) => Math.round(column.width!))).toEqual([10, 60, 22]);
  });

  it('gives its text back', async () => {
    // The formula was never calculated, so it reads back as its source; `2.50` is stored as a
    // number and loses its last zero.
    const bytes = await renderOffice('xlsx', 'a,"b ""c"""\n=A1&"x",2.50');
    expect((await extractBytes('a.xlsx', bytes)).text).toBe('## Sheet: Sheet1\na\tb "c"\n=A1&"x"\t2.5');
  });
});

it('names the office format of a path', () => {
  expect(['Report.DOCX', 'a/b.xlsx', 'a.xls', 'docx'].map(officeTargetFor)).toEqual(['docx', 'xlsx', null, null]);
});

it('refuses what cannot be written as text', () => {
  expect(unwritableReason('a/report.PDF')).toBe(
    '.pdf files cannot be written — the app reads them but has no way to author one. ' +
      'Write the content as .md, .docx or .xlsx instead.',
  );
  // No dot, an allowed extension, and a dot that is only in the folder's name.
  expect(['pdf', 'notes.md', 'v1.pdf/notes'].map(unwritableReason)).toEqual([null, null, null]);
  const data = Uint8Array.of(0x66, 0x4c, 0x61, 0x43, 0);
  expect(irreplaceableReason('song.flac', data)).toContain('song.flac holds data that is not text');
  expect(irreplaceableReason('a.docx', data)).toBeNull();
});
