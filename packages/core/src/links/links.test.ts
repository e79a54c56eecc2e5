/*
 * Runs small texts through the finders and rewriters of wiki links and file references, and
 * compares the exact text and the count of changes that come back. Paths are plain strings, so no
 * file is read or written. Wiki links take two steps, a plan made from the moves and all old
 * paths, then the rewriting of one page by that plan; file references take the moves directly. The
 * last test bounds the processor time of both finders.
 */
import { describe, expect, it, test } from 'vitest';
import { extractAssetLinks, resolveAssetDest, rewriteAssetLinks } from './asset-links.ts';
import { extractWikiLinks, planMoves, rewriteLinksForMoves } from './wiki-links.ts';

test('wiki links are found with their lines', () => {
  // The blank target and the one broken by a line end are no links. Of three opening brackets the
  // last two count, as a target cannot hold one. Only the first bar parts the alias, so "see | it"
  // stays whole.
  const text = 'a [[Note]]\n![[ b/Two #x | see | it ]] [[ ]] [[a\nb]] [[[c]]';
  expect(extractWikiLinks(text)).toEqual([
    { target: 'Note', line: 1, start: 2, end: 10 },
    { target: 'b/Two #x', alias: 'see | it', line: 2, start: 12, end: 37 },
    { target: 'c', line: 3, start: text.length - 5, end: text.length },
  ]);
});

describe('wiki links to moved documents', () => {
  const note = { 'Note.md': 'Memo.md' };
  // Each row gives the moves, the other documents, the text, the expected text and the count. In
  // "swapped" both links change once, because ranges refer to the original text. In "a name that
  // others have" the target stayed in place, but its bare name would now lead to the newcomer.
  test.each([
    ['still found by name', { 'a/Note.md': 'b/Note.md' }, [], '[[Note]] [[a/Note]]', '[[Note]] [[Note]]', 1],
    [
      'renamed',
      note,
      [],
      '[[Note#Plan|see plan]] ![[note]] [[Note ^b]]',
      '[[Memo#Plan|see plan]] ![[Memo]] [[Memo ^b]]',
      3,
    ],
    ['empty alias', note, [], '[[Note| ]]', '[[Memo]]', 1],
    ['in a table', note, [], '| [[Note\\|x]] |', '| [[Memo\\|x]] |', 1],
    ['name taken elsewhere', { 'Note.md': 'c/Memo.md' }, ['d/Memo.md'], '[[Note]]', '[[c/Memo]]', 1],
    ['canvas beside it', { 'Note.md': 'c/Memo.md' }, ['c/Memo.excalidraw'], '[[Note]]', '[[c/Memo.md]]', 1],
    ['nothing to do', note, ['Other.md'], '[[None]] `[[Other]]`', '[[None]] `[[Other]]`', 0],
    ['swapped', { 'A.md': 'B.md', 'B.md': 'A.md' }, [], '[[A]] [[B]]', '[[B]] [[A]]', 2],
    ['a name that others have', { 'Old.md': 'x/Plan.md' }, ['y/Plan.md'], '[[plan]]', '[[y/Plan]]', 1],
    [
      'one of another script',
      { '도움말/시작.md': '도움말/처음.md' },
      ['도움말/끝.md'],
      '[[시작]] [[끝]]',
      '[[처음]] [[끝]]',
      1,
    ],
  ] as const)('%s', async (_, moves, others, text, markdown, rewrites) => {
    // The plan wants the paths from before the move, the moved ones included; it derives the later
    // paths itself.
    const plan = await planMoves(new Map(Object.entries(moves)), [...Object.keys(moves), ...others]);
    const page = { fromPage: 'Index.md', toPage: 'Index.md' };
    expect(rewriteLinksForMoves(text, plan, page)).toEqual({ markdown, rewrites });
  });

  // Here the page with the link moves too, so the plan has to know all documents and not just
  // namesakes of the moved ones. From "b", a bare "Plan" would lead to "b/Plan.md", hence the
  // longer targets.
  test.each([
    ['that left the folder', { 'a/x.md': 'b/x.md' }, '[[a/Plan]]'],
    ['that moved with them', { 'a/x.md': 'c/x.md', 'a/Plan.md': 'c/Plan.md' }, '[[Plan]]'],
    ['that came to stand beside a namesake', { 'x.md': 'b/x.md' }, '[[/Plan]]'],
  ])('in a page %s', async (_, moves, markdown) => {
    const plan = await planMoves(new Map(Object.entries(moves)), [
      'x.md',
      'a/x.md',
      'Plan.md',
      'a/Plan.md',
      'b/Plan.md',
    ]);
    // The page with the link has to be the first entry of each row's moves.
    const [[fromPage, toPage] = ['', '']] = Object.entries(moves);
    expect(rewriteLinksForMoves('[[Plan]]', plan, { fromPage, toPage }).markdown).toBe(markdown);
  });
});

test('references to files are found at their destinations', () => {
  // "e (f)" fails for its bare space, and the last line's plain link lacks the exclamation mark of
  // an embed.
  const text = [
    '[see (a.png)](a.png) ![](<b%20c.pdf> "t") [d](e (f)) [g](h(1).png)',
    '[u](https://x.org) [m](mailto:a@b.c) [h](#h) [r](/r) [x]\n(y) ]( z)',
    '![[ i.png |300]] ![[Page]] ![[P.md]] ![[x/j.pdf]] [[k.png]]',
  ].join('\n');
  const links = extractAssetLinks(text);
  expect(links.map(({ rawDest }) => rawDest)).toEqual(['a.png', 'b%20c.pdf', 'h(1).png', 'i.png', 'x/j.pdf']);
  expect(links.map(({ start, end }) => text.slice(start, end))).toEqual(links.map(({ rawDest }) => rawDest));
  // The label holds "a.png" too, at 6; the destination's own begins at 14.
  expect(links[0]!.start).toBe(14);
});

// "100%.png" is no valid escape and is taken as written. A path that climbs above the root, or
// above the root of its scheme, names nothing.
test.each([
  ['n/p.md', '../a/./b%20c.png', 'a/b c.png'],
  ['n/p.md', '100%.png', 'n/100%.png'],
  ['p.md', '../x.png', undefined],
  ['team:Agents/p.md', '../x.png', 'team:x.png'],
  ['team:p.md', '../x.png', undefined],
])('in %s, %s is %s', (page, dest, path) => expect(resolveAssetDest(page, dest)).toBe(path));

describe('references to files after a move', () => {
  const [stays, files] = [['n/p.md', 'n/p.md'], {}] as const;
  const moved = ['notes/p.md', 'archive/2024/p.md'] as const;
  // With "b).png" the bracket has no partner and is escaped, since it would end the link. In
  // "c#.md" the sign belongs to a moved file's name, while "#x" after "q.md" is kept as a heading.
  // An embed's path is compared decoded and written back without escapes.
  test.each([
    [
      'a moved page',
      moved,
      files,
      '![img](img/a.png) [q](q.md#x)',
      '![img](../../notes/img/a.png) [q](../../notes/q.md#x)',
      2,
    ],
    ['a moved page without any', moved, files, 'Text [u](https://x.org)', 'Text [u](https://x.org)', 0],
    ['out of the root', ['p.md', 'a/p.md'], files, '[x](../x.png)', '[x](../x.png)', 0],
    [
      'a page renamed in its place',
      ['n/p.md', 'n/q.md'],
      files,
      '[x](100%.png) [y](a%20b.png)',
      '[x](100%.png) [y](a%20b.png)',
      0,
    ],
    [
      'a renamed file',
      stays,
      { 'n/my pic.png': 'n/our pic.png' },
      '[my%20pic.png](my%20pic.png "t")',
      '[my%20pic.png](our%20pic.png "t")',
      1,
    ],
    ['brackets in a name', stays, { 'n/a (1).png': 'n/b).png' }, '[a](a%20(1).png)', '[a](b%29.png)', 1],
    ['signs that end an address', stays, { 'n/a.png': 'n/C# 100%?.png' }, '[a](a.png)', '[a](C%23%20100%25%3F.png)', 1],
    [
      'a page linked by heading',
      stays,
      { 'n/q.md': 'r.md', 'n/c#.md': 'c.md' },
      '[a](q.md#x) [c](c#.md)',
      '[a](../r.md#x) [c](../c.md)',
      2,
    ],
    ['an embed by name', stays, { 'x/Pic.png': 'x/photo.png' }, '![[pic.png|300]]', '![[photo.png|300]]', 1],
    [
      'an embed by path',
      stays,
      { 'x/a b.png': 'y/a b.png' },
      '![[x/a%20b.png]] ![[a b.png]]',
      '![[y/a b.png]] ![[a b.png]]',
      1,
    ],
    ['only letter case', stays, { 'pic.png': 'Pic.png' }, '![[pic.png]]', '![[pic.png]]', 0],
    [
      'a file outside of all folders',
      ['team:p.md', 'team:p.md'],
      { 'team:a.png': 'team:b.png' },
      '[a](a.png) ![[a.png]]',
      '[a](b.png) ![[b.png]]',
      2,
    ],
  ] as const)('%s', (_, [fromPage, toPage], moves, text, markdown, rewrites) => {
    // Names are cached by the identity of the map, so each case brings its own.
    const context = { fromPage, toPage, moves: new Map<string, string>(Object.entries(moves)) };
    expect(rewriteAssetLinks(text, context)).toEqual({ markdown, rewrites });
  });
});

it('is not held up by long lines of brackets', () => {
  // The thread's own time, which does not grow while others have the processor.
  const started = process.threadCpuUsage();
  // No part ever completes a link, however often repeated, so a search running to the end from
  // each start would grow with the square of the length.
  for (const part of ['[', '![[', '](', '[a](', '[a](b "', '[a](b(', '[[a|']) {
    const text = part.repeat(20_000);
    extractAssetLinks(text);
    extractWikiLinks(text);
  }
  // The usage is in microseconds, so the limit is five seconds for all parts together.
  expect(process.threadCpuUsage(started).user / 1000).toBeLessThan(5000);
});
