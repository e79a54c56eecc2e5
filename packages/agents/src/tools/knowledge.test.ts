/*
 * Runs the knowledge tools against one real workplace that all tests here share. beforeAll fills
 * it once and the tests only read from it, so their order does not matter. Each test builds its
 * own tools and context, which keeps the recorded sources apart.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorkplace, type Workplace } from '../runtime/test/workplace.ts';
import type { Facts } from './test/context-with.ts';
import { toolsAt } from './test/tools-at.ts';

let place: Workplace;
beforeAll(async () => {
  place = await openWorkplace();
  const actor = { kind: 'user' as const, id: 'ada' };
  const put = (path: string, markdown: string) => place.client['page.write']({ path, markdown, actor });
  // Both pages carry #paint, so an agent limited to Open must see a count of 1 instead of 2, and
  // no #gold at all.
  await put('Open/Plan.md', '---\ntags: [paint, shed]\n---\nRed paint\n');
  await put('Closed/Secret.md', '---\ntags: [paint, gold]\n---\nGold paint\n');
  // Sixteen changes are one more than a history page holds, which leaves a second page with a
  // single entry.
  for (let edit = 1; edit <= 16; edit += 1) await put('Open/Much.md', `edit ${edit}`);
});
afterAll(() => place.close());

// The first two cases reach the same limit by different ways, the persona's spaces and the turn's
// scope. The third shows that an empty scope means nothing may be read, not that there is no
// limit.
test.each([
  [{ persona: { spaces: ['Open'] } }, 'Open/\nOpen/Much.md\nOpen/Plan.md', '#paint (1)\n#shed (1)'],
  [{ scopeFolders: ['Open'] }, 'Open/\nOpen/Much.md\nOpen/Plan.md', '#paint (1)\n#shed (1)'],
  [{ scopeFolders: [] }, '(empty workspace)', 'No tags yet.'],
] satisfies [Facts, string, string][])(
  'an agent finds only what it may read (%#)',
  async (facts: Facts, files, tags) => {
    const { use, context } = toolsAt(place, facts);
    expect(await use('list_files')).toBe(files);
    expect(await use('list_tags')).toBe(tags);
    const found = await use('search_workspace', { query: 'paint' });
    expect(found).not.toContain('Secret');
    // Only the search records sources here, and it records the folder of a hit rather than the
    // page.
    expect([...context.sources]).toEqual(facts.scopeFolders?.length === 0 ? [] : ['Open']);
  },
);

test('a prefix that names nothing is told as it was given', async () => {
  expect(await toolsAt(place).use('list_files', { prefix: 'Nowhere/' })).toBe('Nothing under Nowhere/.');
});

test('of a large project the folders are shown before their files', async () => {
  const file = (path: string) => ({ kind: 'file' as const, name: path, path, fileType: 'text' as const, mtimeMs: 0 });
  const folder = (path: string, count: number) => ({
    kind: 'directory' as const,
    name: path,
    path,
    mtimeMs: 0,
    children: Array.from({ length: count }, (_, at) => file(`${path}/a file with a long name ${at}.ts`)),
  });
  const tree = [folder('build', 5000), folder('docs', 1), file('README.txt')];
  // Only the tree is replaced, so the 5004 entries need not exist as files.
  const engine = { ...place.client, 'workspace.tree': async () => ({ tree }) };
  const list = await toolsAt(place, { engine }).use('list_files');
  // docs/ is followed directly by README.txt: its own file ranks level with those in build, which
  // come first and use up the space.
  expect(list).toMatch(/^build\/\nbuild\/[^]*\ndocs\/\nREADME\.txt\n\n\d+ of 5004 entries\. Give a folder/);
});

test('a long history comes in pages', async () => {
  const { use } = toolsAt(place);
  const read = (input: object) => use('read_history', { path: 'Open/Much.md', ...input });
  expect(await read({})).toMatch(
    /^(- \S+ ada \(applied\)\n){15}\nEntries 1-15 of 16\. Continue with start_entry=16\.$/,
  );
  expect(await read({ start_entry: 16 })).toMatch(/\n\nEntries 16-16 of 16\.$/);
  expect(await read({ start_entry: 17 })).toBe('Open/Much.md has 16 history entries.');
  // The refusal has to come before the history is looked up, or the answer would speak of entries.
  expect(await read({ path: 'team:agents/Memory/agt_a/x.md' })).toMatch(/is memory/);
});
