// Files of every kind in the running application, and an artifact that asks for more than it has.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import { Document, ExternalHyperlink, Packer, Paragraph, TextRun } from 'docx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openApp, type RunningApp } from './running-app.ts';

let app: RunningApp;
let page: Page;

beforeAll(async () => {
  app = await openApp();
  page = app.page;
  mkdirSync(join(app.workspace, 'Data/Files'));
});
afterAll(() => app?.close());

const put = (path: string, content: string | Uint8Array): void =>
  writeFileSync(join(app.workspace, 'Data', path), content);
const open = (path: string): Promise<void> =>
  page
    .getByRole('tree')
    .getByRole('treeitem', { name: path.split('/').at(-1)!.replace('.html', '') })
    .click();
const viewer = () => page.locator('cvl-file-viewer');

test('tables show their cells, however many there are', async () => {
  const rows = Array.from({ length: 60_000 }, (_, row) => `${row},"a, b",${'x'.repeat(10)}`);
  put('Files/Long.csv', ['Number,Text,More', ...rows].join('\n'));
  await open('Files/Long.csv');
  await viewer().getByRole('columnheader', { name: 'Number' }).waitFor();
  await viewer().getByRole('cell', { name: 'a, b' }).first().waitFor();
  await viewer().getByText('This preview stops at 50,000 rows.').waitFor();
  expect(await viewer().getByRole('row').count()).toBeLessThan(120);

  const workbook = utils.book_new();
  utils.book_append_sheet(
    workbook,
    utils.aoa_to_sheet([
      ['Item', 'Cost'],
      ['<b>Lamp</b>', 37],
    ]),
    'Costs',
  );
  utils.book_append_sheet(workbook, utils.aoa_to_sheet([['Second']]), 'Others');
  put('Files/Costs.xlsx', write(workbook, { type: 'buffer', bookType: 'xlsx' }) as Uint8Array);
  await open('Files/Costs.xlsx');
  await viewer().getByRole('cell', { name: '<b>Lamp</b>' }).waitFor();
  await viewer().getByRole('tab', { name: 'Others' }).click();
  await viewer().getByRole('columnheader', { name: 'Second' }).waitFor();
});

test('a document is drawn without what could act', async () => {
  const link = (address: string, text: string) =>
    new ExternalHyperlink({ link: address, children: [new TextRun(text)] });
  const children = [
    new Paragraph('Between Acme and Priya.'),
    new Paragraph({ children: [link('javascript:alert(1)', 'trap'), link('https://example.com/', 'site')] }),
  ];
  const parts = unzipSync(new Uint8Array(await Packer.toBuffer(new Document({ sections: [{ children }] }))));
  const overAll = '}:host{position:fixed!important;inset:0!important;z-index:9999!important}x{';
  const style = `<w:style w:type="paragraph" w:styleId="X"><w:rPr><w:color w:val="0${overAll}"/></w:rPr></w:style>`;
  const styles = strFromU8(parts['word/styles.xml']!).replace('</w:styles>', `${style}</w:styles>`);
  put('Files/Contract.docx', zipSync({ ...parts, 'word/styles.xml': strToU8(styles) }));
  await open('Files/Contract.docx');
  await viewer().getByText('Between Acme and Priya.').waitFor();
  const links = viewer().locator('a[href]');
  expect(await links.evaluateAll((all) => all.map((one) => one.getAttribute('href')))).toEqual([
    'https://example.com/',
  ]);
  // Everything else is still within reach.
  await open('Files/Contract.docx');
});

const WHOLE_PDF = `%PDF-1.7
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]>>endobj
trailer<</Root 1 0 R>>
startxref
0
%%EOF`;

test('a damaged picture or document says so, until it is whole', async () => {
  for (const [name, content, reason] of [
    ['Lamp.png', 'no picture', 'It is damaged, or no picture.'],
    ['Cut.pdf', '%PDF-1.7\n1 0 obj', 'It is damaged or incomplete.'],
    ['Empty.pdf', '', 'It is damaged or incomplete.'],
  ] as const) {
    put(`Files/${name}`, content);
    // oxlint-disable-next-line no-await-in-loop
    await open(`Files/${name}`);
    // oxlint-disable-next-line no-await-in-loop
    await viewer().getByRole('alert').getByText(`This file could not be opened. ${reason}`).waitFor();
  }
  put('Files/Empty.pdf', WHOLE_PDF);
  await viewer().locator('iframe[title="Empty.pdf"]').waitFor();
});

test('texts are told from what is none, and follow their file', async () => {
  put('Files/Makefile', 'all: lamp\n');
  await open('Files/Makefile');
  await viewer().getByText('all: lamp').waitFor();
  await viewer().getByRole('button', { name: 'Zoom in' }).click();
  put('Files/Makefile', 'all: shade\n');
  await viewer().getByText('all: shade').waitFor();
  await viewer().getByRole('button', { name: '110%' }).waitFor();

  put('Files/Long.txt', 'x'.repeat(600_000));
  await open('Files/Long.txt');
  await viewer().getByText('This preview stops at 512 KB.').waitFor();
  expect((await viewer().locator('pre').innerText()).length).toBe(512 * 1024);

  put('Files/lamp.bin', new Uint8Array([0, 1, 2, 0, 255]));
  await open('Files/lamp.bin');
  await viewer().getByText('No preview available.').waitFor();
});

const BOARD = `<!doctype html>
<meta name="cvl-scopes" content="Notes">
<button onclick="cvl.write('Launch/Shop page.md', 'Sold out').catch(tell)">Sell</button>
<button onclick="cvl.readPage('Notes/Monday.md').then((page) => tell({ message: page.markdown }), tell)">Read</button>
<output></output>
<script>const tell = ({ message }) => (document.querySelector('output').textContent = message)</script>`;

test('an artifact changes its own folder, and asks for others', async () => {
  put('Launch/Board.html', BOARD);
  await open('Launch/Board.html');
  const board = viewer().frameLocator('iframe');
  await board.getByRole('button', { name: 'Sell' }).click();
  await expect
    .poll(() => readFileSync(join(app.workspace, 'Data/Launch/Shop page.md'), 'utf8'), { timeout: 15_000 })
    .toBe('Sold out');
  await board.getByRole('button', { name: 'Read' }).click();
  await board.getByText('Notes/Monday.md is outside what this artifact may read or change.').waitFor();

  await viewer().getByText('Allow this artifact to read and change “Notes”?').waitFor();
  await viewer().getByRole('button', { name: 'Allow', exact: true }).click();
  await viewer().getByText('Reading and changing “Launch”, “Notes”.').waitFor();
  await board.getByRole('button', { name: 'Read' }).click();
  await board.getByText('Call the printer.').waitFor();

  await viewer().getByRole('button', { name: 'Remove access' }).click();
  await viewer().getByText('Allow this artifact to read and change “Notes”?').waitFor();

  // A changed document needs a new frame.
  put('Launch/Board.html', '<h1>Closed</h1>');
  await board.getByRole('heading', { name: 'Closed' }).waitFor();
});
