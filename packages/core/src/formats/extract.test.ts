/*
 * Checks how text is drawn from plain, Office and PDF files, and when it is refused. The inputs
 * are built in memory and go through `extractBytes`, so routing by name, decoding, the cap and the
 * reading thread are tested together. Zip parts and PDFs are put together by hand where a test
 * needs content that a normal writer would not produce.
 */
import { strToU8, unzipSync, zipSync } from 'fflate';
import { describe, expect, it } from 'vitest';
import { extractBytes, isText, MAX_EXTRACT_CHARS, renderOffice } from './index.ts';

/**
 * The zero byte makes `isText` say no, and the first byte is no signature that `extractSheet`
 * accepts, so the same bytes serve as unknown data and as a damaged document.
 */
const DATA = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0, 1, 2, 3);
const read = (name: string, text: string) => extractBytes(name, strToU8(text));

describe('text files', () => {
  it('cuts a text that is too long, and says so', async () => {
    // A euro sign is one unit of length but three bytes in UTF-8: 600,000 bytes here, just under
    // the 600,006 that are decoded. The `!` below is therefore still decoded, and the cap on
    // length does the cutting.
    const longest = '\u20ac'.repeat(MAX_EXTRACT_CHARS);
    expect(await read('a.txt', longest)).toEqual({ kind: 'text', text: longest });
    expect(await read('a.txt', `${longest}!`)).toEqual({ kind: 'text', text: longest, truncated: true });
  });

  it.each([
    ['the usual Western encoding', Buffer.from('Größe;Preis €'.replace('€', '\x80'), 'latin1')],
    ['UTF-16', Buffer.from('\ufeffGröße;Preis €', 'utf16le')],
  ])('reads %s', async (_, bytes) => expect((await extractBytes('a.csv', bytes)).text).toBe('Größe;Preis €'));

  it('cuts a text that is too long to be read whole within a letter', async () => {
    // `é` takes two bytes, so the cut at 600,006 leaves 600,004 for euro signs: 200,001 whole ones
    // and one stray byte. The cap then drops the damaged end.
    const { text } = await read('a.txt', `é${'\u20ac'.repeat(2 * MAX_EXTRACT_CHARS)}`);
    expect(text).toBe(`é${'\u20ac'.repeat(MAX_EXTRACT_CHARS - 1)}`);
  });

  it('judges unknown files by their bytes', async () => {
    expect(await read('LICENSE', '\ufeffFree')).toEqual({ kind: 'text', text: 'Free' });
    await expect(extractBytes('a.dat', DATA)).rejects.toMatchObject({
      code: 'no_text',
      message: 'a.dat is a unknown file; it holds no text to read.',
    });
  });

  it.each([
    ['a.png', 'image'],
    ['a.mp4', 'video'],
    ['a.excalidraw', 'canvas'],
    ['a.pptx', 'pptx'],
  ])('reads no text from %s', async (name, kind) => {
    // The content `x` would pass as text, so the refusal can only come from the name.
    await expect(read(name, 'x')).rejects.toThrow(`${name} is a ${kind} file`);
  });

  it.each([
    ['Latin-1 text', Uint8Array.of(0x63, 0x61, 0x66, 0xe9, 10), true],
    ['coloured terminal output', strToU8('\u001b[1mbold\u001b[0m'), true],
    ['data without a zero byte', Uint8Array.of(0xff, 0xfb, 0x90, 0x04), false],
    ['nothing', new Uint8Array(), true],
  ])('tells whether %s is text', (_, bytes, expected) => expect(isText(bytes)).toBe(expected));
});

describe('documents of other programs', () => {
  it('reads the paragraphs of a word-processor document', async () => {
    // Holds what must vanish next to what must stay: a tab stop, deleted text, a fallback copy and
    // a footer part.
    const xml =
      '<w:p><w:pPr><w:tabs><w:tab w:val="left"/></w:tabs></w:pPr><w:r><w:t>A &amp; B</w:t><w:tab/>' +
      '<w:t xml:space="preserve"> &#x1F600;</w:t></w:r><w:del><w:delText>gone</w:delText></w:del></w:p>' +
      '<mc:Fallback><w:p><w:t>again</w:t></w:p></mc:Fallback><w:p><w:t>Next</w:t><w:br/><w:t>line</w:t></w:p>';
    const bytes = zipSync({ 'word/document.xml': strToU8(xml), 'word/footer1.xml': strToU8('<w:t>no</w:t>') });
    expect((await extractBytes('a.docx', bytes)).text).toBe('A & B\t \u{1f600}\n\nNext\nline');
  });

  it('holds nobody up with a document that was made to be slow', async () => {
    const row = `<row>${'<c><v>1</v></c>'.repeat(100)}</row>`;
    // 5,000 rows of 100 cells, at two characters a cell with its separator, give about a million
    // characters, five times the cap.
    const sheet = strToU8(`<worksheet><sheetData>${row.repeat(5000)}</sheetData></worksheet>`);
    const parts = unzipSync(await renderOffice('xlsx', 'a'));
    const name = Object.keys(parts).find((part) => part.endsWith('/sheet1.xml'))!;
    let turns = 0;
    // Counts turns of the event loop while the sheet is read; they would stop if the parsing ran
    // on this thread.
    const others = setInterval(() => (turns += 1), 10);
    const { truncated } = await extractBytes('a.xlsx', zipSync({ ...parts, [name]: sheet }));
    clearInterval(others);
    expect([truncated, turns > 5]).toEqual([true, true]);
    // Openings that never close: the pattern must give up at each next `<` instead of scanning to
    // the end.
    const tangled = zipSync({ 'word/document.xml': strToU8('<w:t '.repeat(100_000)) });
    expect((await extractBytes('a.docx', tangled)).text).toBe('');
  });

  it('joins the pages of a PDF', async () => {
    expect(await extractBytes('a.pdf', pdfOf('First page', 'Second page'))).toEqual({
      kind: 'pdf',
      text: 'First page\n\nSecond page',
    });
  });

  it.each(['a.docx', 'a.xlsx', 'a.pdf'])('fails on a damaged %s', async (name) => {
    await expect(extractBytes(name, DATA)).rejects.toThrow(`${name} cannot be read. It is damaged, or locked`);
  });
});

function pdfOf(...pages: string[]): Uint8Array {
  // Objects 1 to 3 are catalog, page list and font; then each page takes two numbers, itself and
  // its drawing, so the pages are 4, 6 and so on.
  const kids = pages.map((_, index) => `${4 + index * 2} 0 R`).join(' ');
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${pages.length}/Kids[${kids}]/MediaBox[0 0 300 300]/Resources<</Font<</F 3 0 R>>>>>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ];
  for (const text of pages) {
    const drawing = `BT /F 12 Tf 20 200 Td (${text}) Tj ET`;
    // With three objects present this page becomes number 4 and its drawing number 5, which is 3 +
    // 2.
    objects.push(`<</Type/Page/Parent 2 0 R/Contents ${objects.length + 2} 0 R>>`);
    objects.push(`<</Length ${drawing.length}>>stream\n${drawing}\nendstream`);
  }
  let file = '%PDF-1.4\n';
  const places = objects.map((object, index) => {
    // The offset is taken before the object is appended. String length equals byte offset only
    // while the page texts are ASCII.
    const place = String(file.length).padStart(10, '0');
    file += `${index + 1} 0 obj${object}endobj\n`;
    return `${place} 00000 n \n`;
  });
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}`;
  return strToU8(`${file}${table}trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF`);
}
