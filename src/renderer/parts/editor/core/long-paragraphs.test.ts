import { GFM, parser } from '@lezer/markdown';
import { expect, test } from 'vitest';
import { tableGrammar } from '../tables/table-grammar.ts';
import { longParagraphs } from './long-paragraphs.ts';

const blocksOf = (text: string): Record<string, number> => {
  const blocks: Record<string, number> = {};
  const { topNode } = parser.configure([GFM, tableGrammar, longParagraphs]).parse(text);
  for (let block = topNode.firstChild; block; block = block.nextSibling)
    blocks[block.name] = (blocks[block.name] ?? 0) + 1;
  return blocks;
};

test('a log is read in parts, a long table as a whole', () => {
  const log = Array.from({ length: 2000 }, (_, index) => `12:00 [worker-1] request ${index} took 7 ms`).join('\n');
  expect(blocksOf(log)).toEqual({ Paragraph: 4 });
  expect(blocksOf(log.slice(0, 19_000))).toEqual({ Paragraph: 1 });
  const rows = Array.from({ length: 2000 }, (_, index) => `| ${index} | a cell with some words |`).join('\n');
  const table = `| a | b |\n| --- | :-: |\n${rows}`;
  for (const text of [table, table.replaceAll('\n', '\r\n')]) expect(blocksOf(text)).toEqual({ Table: 1 });
});
