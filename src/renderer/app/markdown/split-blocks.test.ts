import rehypeStringify from 'rehype-stringify';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import remarkRehype from 'remark-rehype';
import { unified } from 'unified';
import { expect, test } from 'vitest';
import { splitBlocks } from './split-blocks.ts';
import { wikiLinksIn } from './wiki-links.ts';

const processor = unified().use(remarkParse).use(remarkGfm).use(remarkRehype).use(rehypeStringify).freeze();
const html = (markdown: string) => String(processor.processSync(markdown));

test.each<[name: string, markdown: string, blocks: number]>([
  ['paragraphs and headings', 'a\nb\n\n# c\n\nd\n', 3],
  ['a loose list', 'a\n\n- b\n\n- c\n\n  d\n\ne', 3],
  ['two lists', '- a\n\n* b\n\n1. c\n\nd', 2],
  ['a fence with empty lines', '```js\na\n\nb\n```\n\nc', 2],
  ['an open fence', 'a\n\n~~~\nb\n\nc', 2],
  ['a fence in a list', '1. a\n\n   ```\n   b\n\n   c\n   ```\n\n2. d\n\ne', 2],
  ['a fence that only looks to be in the list', '1. a\n\n  ```\n  b\n\nc\n\n  ```\n\nd', 1],
  ['a fence that the margin cut off', '- a\n  ```\nb\n  ```\n\nc\n\nd', 1],
  ['code by indentation', 'a\n\n    b\n\n    c\n\nd', 2],
  ['a quote, a table, a rule', '> a\n\n> b\n\n| a |\n|-|\n| b |\n\n---\n\nc', 5],
  ['a link defined elsewhere', 'a [b]\n\nc\n\n[b]: /d', 1],
  ['a note', 'a[^1]\n\nb\n\n[^1]: c', 1],
  ['raw HTML over empty lines', 'a\n\n<!-- b\n\nc -->\n\nd', 1],
  ['an inline mark that is no fence', '``` a ` b\n\nc', 2],
])('%s', (_, markdown, blocks) => {
  const parts = splitBlocks(markdown);
  expect(parts).toHaveLength(blocks);
  expect(parts.map(html).join('\n')).toBe(html(markdown));
});

test.each([
  [
    'a [[B|c]] [[D]]',
    [
      ['B', 'c'],
      ['D', 'D'],
    ],
  ],
  ['[[a\nb]] [[a]b]] [[ ]] [[|a]] [[a|]]', []],
  ['[[a|b|c]]', [['a', 'b|c']]],
])('wiki links in %j', (text, links) => {
  expect(wikiLinksIn(text).map(({ target, label }) => [target, label])).toEqual(links);
});
