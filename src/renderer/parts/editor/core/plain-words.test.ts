import { GFM, parser } from '@lezer/markdown';
import { expect, test } from 'vitest';
import { wikiLinkGrammar } from '../links/wiki-link-grammar.ts';
import { highlightSyntax } from './highlight-syntax.ts';
import { plainWords } from './plain-words.ts';

const PIECES = [
  'lamp|Bäume|灯|www|www.a.de|https://a.de/b|mara@a.de|mailto:b@a.de|oak |and, |คำ|です。|、|é|\u00a0|😀',
  '*|**|_|~~|==|`|[[|]]|[|](b)|!|<b>|&amp;|\\|,|.',
  ' | | | |\n|  \n',
].flatMap((pieces) => pieces.split('|'));

test('a text reads the same as when each letter is asked about', () => {
  const slow = parser.configure([GFM, wikiLinkGrammar, highlightSyntax]);
  const quick = slow.configure(plainWords);
  const nodesOf = (reader: typeof parser, text: string): string => {
    const nodes: string[] = [];
    reader.parse(text).iterate({ enter: ({ name, from, to }) => void nodes.push(`${name} ${from} ${to}`) });
    return nodes.join();
  };
  let seed = 1;
  const piece = (): string => PIECES[(seed = (seed * 48_271) % 2_147_483_647) % PIECES.length]!;
  const texts = Array.from({ length: 3000 }, () => Array.from({ length: 25 }, piece).join(''));
  expect(texts.filter((text) => nodesOf(quick, text) !== nodesOf(slow, text))).toEqual([]);
});
