/*
 * Runs imports against real files: a test lays out a source folder or a zip below a temporary
 * root, calls importWorkspace, and compares the counts in the result with what a FileStore then
 * lists and holds. Root, source, store and engine are shared variables, set afresh before each
 * test, and the root is deleted after it. Some tests point source or engine elsewhere first, which
 * has to happen before the helper that writes the source or the import itself is called.
 */
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { FileStore } from '@corvelane/storage';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { detectImportKind, importWorkspace, type ImportTarget } from './import-workspace.ts';

/**
 * Thirty-two hex digits in both cases, so the patterns that find an id must ignore case. Its first
 * digit is a zero, which one test below replaces to get a second id that sorts later.
 */
const ID = '0123456789abcdef0123456789ABCDEF';
let root: string;
let source: string;
let files: FileStore;
let engine: ImportTarget;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'import-'));
  source = join(root, 'source');
  files = new FileStore(join(root, 'workspace'));
  await files.ensureLayout();
  // Pages go straight to the store and there is no index, so links are planned without knowledge
  // of documents that stand in the workspace already. A test that needs that knowledge adds an
  // index itself.
  engine = { files, pageWrite: (path, text) => files.writeAtomic(path, text) };
});
afterEach(() => rm(root, { recursive: true, force: true }));

/**
 * Reads source at the moment of the call. The parent folder is made first, because writeFile makes
 * none.
 */
async function put(contents: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(contents)) {
    await mkdir(dirname(join(source, path)), { recursive: true });
    await writeFile(join(source, path), text);
  }
}
/**
 * Sorted by code units, so capitals come before small letters: "In/C.MD" stands ahead of
 * "In/a/b.md" in the expected lists.
 */
const paths = async (): Promise<string[]> =>
  (await files.walk())
    .filter(({ kind }) => kind === 'file')
    .map(({ path }) => path)
    .toSorted();
const text = (path: string): Promise<string> => readFile(files.abs(path), 'utf8');

describe('the kind of a collection', () => {
  it.each([
    [['.obsidian/app.json', 'pages/a.md'], 'obsidian'],
    [['journals/a.md'], 'markdown'],
    [['journals/a.md', 'pages/a.md'], 'logseq'],
    [[`Plan ${ID}.md`], 'notion'],
    [[`Plan ${ID}/a.md`], 'notion'],
    [[`Export/Plan ${ID}.md`], 'notion'],
    [['Graph/logseq/config.edn', 'Graph/pages/a.md'], 'logseq'],
    [[], 'markdown'],
  ])('of %j is %s', async (found, kind) => {
    // Only names decide the kind, so empty files are enough. "journals" needs "pages" beside it to
    // mean Logseq, and names inside a single outer folder are looked at only when the outer ones
    // say nothing.
    await put(Object.fromEntries(found.map((path) => [path, ''])));
    expect(await detectImportKind(source)).toBe(kind);
  });

  // The ending alone decides, in any case of letters, before the disk is touched; the path need
  // not exist.
  it('of a zip is Notion', async () => expect(await detectImportKind('/no/such.ZIP')).toBe('notion'));
});

it('takes pages as they are, and what is hidden not at all', async () => {
  await put({ '.obsidian/a.md': '', 'a/.trash/b.md': '', 'a/b.markdown': '[[c]] ', 'C.MD': '#', 'a/x.png': 'png' });
  const result = await importWorkspace(engine, { kind: 'obsidian', path: source, destination: 'In/' });
  expect(result).toMatchObject({ pages: 2, assets: 1, skipped: [], errors: [], cancelled: false, total: 3 });
  expect(await paths()).toEqual(['In/C.MD', 'In/a/b.md', 'In/a/x.png']);
  expect(await text('In/a/b.md')).toBe('[[c]] ');

  // The destination has no slash at its end this time and must come to the same places. All three
  // are taken by now, so they are skipped and not counted as pages or assets.
  const again = await importWorkspace(engine, { kind: 'obsidian', path: source, destination: 'In' });
  expect(again).toMatchObject({ pages: 0, assets: 0, total: 3 });
  expect(again.skipped.toSorted()).toEqual(await paths());
});

it.skipIf(process.platform === 'win32')(
  'takes names with a backslash, which other systems read as a folder',
  async () => {
    await put({
      'and\\or.md': '',
      'this\\that/x\\y.png': '',
      'Hub.md': '[a](and%5Cor.md) ![b](this%5Cthat/x%5Cy.png)',
    });
    // A backslash becomes a space in the place but stays in the name that links are matched
    // against. That is how a link with %5C still finds its file and is then written with %20.
    expect(await importWorkspace(engine, { kind: 'markdown', path: source })).toMatchObject({ errors: [] });
    expect(await paths()).toEqual(['Hub.md', 'and or.md', 'this that/x y.png']);
    expect(await text('Hub.md')).toBe('[a](and%20or.md) ![b](this%20that/x%20y.png)');
  },
);

// The source holds the workspace's own trees here. The importer passes these over, so only two of
// the four files count; without that it would take its own output in again on the second run.
it('takes notes in that stand beside the workspace in its own folder', async () => {
  source = join(root, 'workspace');
  await put({ 'Plan.md': '[[Ideas/One]]', 'Ideas/One.md': '', 'Data/Mine.md': 'mine', 'Team/Agents/Scout.md': '' });
  const result = await importWorkspace(engine, { kind: 'markdown', path: source });
  expect(result).toMatchObject({ pages: 2, total: 2, errors: [] });
  expect(await importWorkspace(engine, { kind: 'markdown', path: source }, { dryRun: true })).toMatchObject({
    pages: 0,
  });
  expect(await text('Plan.md')).toBe('[[Ideas/One]]');
});

it('takes from a project what a workspace shows, and names a folder that may not be read', async () => {
  await put({ 'docs/Plan.md': '', 'node_modules/x/README.md': '', 'docs/node_modules/y.md': '', 'closed/b.md': '' });
  const closed = join(source, 'closed');
  // The folder can then be neither listed nor opened. walkFiles lists it as if it were a file, and
  // the later attempt to read it gives the one error expected here.
  await chmod(closed, 0);
  // mkdtemp makes a folder that only its owner may enter, so another user could not reach the
  // source without this.
  await chmod(root, 0o755);
  const written: string[] = [];
  // Collects paths in place of writing, since the user switched to below may have no right to
  // write in the workspace.
  const target = { files, pageWrite: async (path: string) => void written.push(path) };
  const [me, nobody] = [process.geteuid!(), 65_534];
  // The system's own user may read everything.
  if (me === 0) process.seteuid!(nobody);
  try {
    const { errors } = await importWorkspace(target, { kind: 'markdown', path: source });
    expect(errors).toEqual([{ path: 'closed', message: 'This computer does not allow it.' }]);
  } finally {
    // The user is restored before the folder's mode, which only its owner or the system's own user
    // may change. The clean-up after the test needs both to be able to empty the folder.
    if (me === 0) process.seteuid!(me);
    await chmod(closed, 0o755);
  }
  expect(written).toEqual(['docs/Plan.md']);
});

it('reads Logseq', async () => {
  const link = '![p](../assets/p.png)';
  await put({
    'pages/Projects___Alpha.md': `title:: Plan\ntags:: a, b\nid:: x\n\n- first\n  id:: ${crypto.randomUUID()}\n  ${link}`,
    'pages/Top.md': link,
    'journals/2024_05_01.md': `- collapsed:: true\n- ${link}\n  collapsed:: true\n`,
    'assets/p.png': 'png',
  });
  await importWorkspace(engine, { kind: 'logseq', path: source });
  expect(await paths()).toEqual(['Journals/2024_05_01.md', 'Projects/Alpha.md', 'Top.md', 'assets/p.png']);
  expect(await text('Projects/Alpha.md')).toBe(`---\ntitle: Plan\ntags:\n  - a\n  - b\n---\n\n- first\n  ${link}\n`);
  // The way to the assets depends on how deep the page lands: Top.md is no folder down and loses
  // the "../", while Projects/Alpha.md is one down and keeps it.
  expect(await text('Top.md')).toBe('![p](assets/p.png)\n');
  expect(await text('Journals/2024_05_01.md')).toBe(`- ${link}\n`);
});

it('reads a Logseq graph in a folder around it, and keeps every page', async () => {
  await put({
    'Graph/pages/Plan___.md': '[[Plan]] [[What?]] ![p](../assets/p.png)',
    'Graph/pages/Plan.md': '',
    'Graph/pages/What%3F.md': '[[A/B]]',
    'Graph/pages/A%2FB.md': '',
    'Graph/pages/___.md': '',
    'Graph/assets/p.png': 'png',
  });
  // "Plan___" splits into "Plan" and an empty step, so it comes to Plan.md like its neighbour, and
  // one of them gets a number. "___" has no steps left and keeps its name.
  const result = await importWorkspace(engine, { kind: 'logseq', path: source, destination: 'In' });
  expect(result).toMatchObject({ pages: 5, assets: 1, skipped: [], errors: [] });
  const found = await paths();
  expect(found).toHaveLength(6);
  expect(found).toEqual(expect.arrayContaining(['In/Graph/Plan 2.md', 'In/Graph/What.md', 'In/Graph/A/B.md']));
  // Which of the two gets the number hangs on the order in which the folder is listed. Sorting the
  // texts puts the empty page, a mere line break, ahead of the one with links.
  const both = await Promise.all(['In/Graph/Plan.md', 'In/Graph/Plan 2.md'].map(text));
  expect(both.toSorted()[1]).toMatch(/^\[\[.*Plan\]\] \[\[What\?\]\] !\[p\]\(assets\/p\.png\)\n$/);
});

it('keeps pages apart that come to the same name, and links away from what stands there already', async () => {
  await files.writeAtomic('Home.md', 'mine');
  // Without this index "[[Home]]" would stay as it is and lead to the page that was there before,
  // not to the imported Notes/Home.md.
  engine = { ...engine, index: { allDocumentPaths: () => ['Home.md'] } };
  await put({
    'Notes/Home.md': 'b',
    'Notes/Deep/x.md': '[[Home]] [[Why now?]] [w](../Why%20now?.md)',
    'Notes/Why now?.md': '',
    'Notes/Deep/x.markdown': '',
  });
  const result = await importWorkspace(engine, { kind: 'obsidian', path: source });
  expect(result).toMatchObject({ pages: 4, errors: [] });
  expect(await paths()).toEqual([
    'Home.md',
    'Notes/Deep/x 2.md',
    'Notes/Deep/x.md',
    'Notes/Home.md',
    'Notes/Why now.md',
  ]);
  const written = await Promise.all(['Notes/Deep/x.md', 'Notes/Deep/x 2.md'].map(text));
  expect(written).toContain('[[Notes/Home]] [[Why now?]] [w](../Why%20now.md)');
});

describe('Notion', () => {
  // The other page is not in the export, so its links fall back to the name without its id. A
  // label equal to that name gives a plain wiki link; "see" differs and stands behind a bar.
  const page = [
    '',
    '# Plan',
    '',
    `[Other Page](Other%20Page%20${ID}.md) [see](a/Other%20Page%20${ID}.md) [web](https://x.org/a%20b) [up](#a)`,
    `![pic](Plan%20${ID}/pic%20one.png)`,
  ].join('\n');
  const expected = '[[Other Page]] [[Other Page|see]] [web](https://x.org/a%20b) [up](#a)\n![pic](Plan/pic%20one.png)';
  const contents = { [`Plan ${ID}.md`]: page, [`Plan ${ID}/pic one.png`]: 'png' };
  const zipOf = (entries: Record<string, string | Uint8Array>): Uint8Array =>
    zipSync(
      Object.fromEntries(
        Object.entries(entries).map(([name, data]) => [name, typeof data === 'string' ? strToU8(data) : data]),
      ),
    );

  it('reads a folder', async () => {
    await put(contents);
    await importWorkspace(engine, { kind: 'notion', path: source });
    expect([await paths(), await text('Plan.md')]).toEqual([['Plan.md', 'Plan/pic one.png'], expected]);
  });

  it.each([
    ['an archive', zipOf(contents)],
    ['an archive of archives', zipOf({ 'Part-1.zip': zipOf(contents) })],
  ])('reads %s', async (_, bytes) => {
    await mkdir(source);
    const path = join(source, 'export.zip');
    await writeFile(path, bytes);
    const result = await importWorkspace(engine, { kind: 'notion', path });
    expect(result).toMatchObject({ pages: 1, assets: 1, errors: [] });
    expect([await paths(), await text('Plan.md')]).toEqual([['Plan.md', 'Plan/pic one.png'], expected]);
  });

  it('keeps pages of one title apart, with what belongs to each and the links to them', async () => {
    // Only the first zero is replaced. Names are placed in sorted order, so the page with the "0"
    // id becomes "Untitled" and the one with "f" becomes "Untitled 2", as does its folder.
    const [one, two] = [ID, ID.replace('0', 'f')];
    await put({
      [`Hub ${ID}.md`]: [
        `[Untitled](Untitled%20${one}.md) [Untitled](Untitled%20${two}.md) [in](Untitled%20${two}/Sub%20${ID}.md)`,
        `[A (b)](A%20(b)%20${ID}.md) [the \\[x\\]](C%23%20${ID}.md) [t](Tasks%20${ID}_all.csv)`,
      ].join('\n'),
      [`Untitled ${one}.md`]: '# Untitled\n\none',
      [`Untitled ${two}.md`]: '# Untitled\n\ntwo',
      [`Untitled ${two}/Sub ${ID}.md`]: `![p](p.png) [up](../Untitled%20${two}.md)`,
      [`Untitled ${two}/p.png`]: 'png',
      [`A (b) ${ID}.md`]: '',
      [`C# ${ID}.md`]: '',
      [`Tasks ${ID}_all.csv`]: '',
    });
    const result = await importWorkspace(engine, { kind: 'notion', path: source });
    expect(result).toMatchObject({ pages: 6, assets: 2, skipped: [], errors: [] });
    expect(await paths()).toEqual([
      'A (b).md',
      'C#.md',
      'Hub.md',
      'Tasks_all.csv',
      'Untitled 2.md',
      'Untitled 2/Sub.md',
      'Untitled 2/p.png',
      'Untitled.md',
    ]);
    // The heading is compared with the exported name without its id, not with the numbered place,
    // so "# Untitled" goes from both pages.
    expect([await text('Untitled.md'), await text('Untitled 2.md')]).toEqual(['one', 'two']);
    // A "#" cannot stand in a wiki link, so the link to "C#" stays an ordinary one with its label
    // untouched.
    expect(await text('Hub.md')).toBe(
      '[[Untitled]] [[Untitled 2|Untitled]] [[Sub|in]]\n[[A (b)]] [the \\[x\\]](C%23.md) [t](Tasks_all.csv)',
    );
    expect(await text('Untitled 2/Sub.md')).toBe('![p](p.png) [[Untitled 2|up]]');
  });

  it('gives pages names that all systems allow, and their links with them', async () => {
    await put({ [`Why: a|b ${ID}.md`]: 'x', [`Hub ${ID}.md`]: `[Why](Why%3A%20a%7Cb%20${ID}.md)` });
    expect(await importWorkspace(engine, { kind: 'notion', path: source })).toMatchObject({ pages: 2, errors: [] });
    expect(await paths()).toEqual(['Hub.md', 'Why a b.md']);
    expect(await text('Hub.md')).toBe('[[Why a b|Why]]');
  });

  it('writes nothing outside the content, whatever the archive says', async () => {
    await mkdir(source);
    const path = join(source, 'export.zip');
    const evil = ['../up.md', '/abs.md', 'team:Agents/x.md', 'user:x.md', 'a/../../b.md', 'a\\b.md'];
    await writeFile(path, zipOf(Object.fromEntries(['.git/config', ...evil, 'fine.md'].map((name) => [name, 'x']))));
    const result = await importWorkspace(engine, { kind: 'notion', path });
    // The hidden .git/config is dropped without an error, whereas names with ".." are not taken
    // for hidden and are refused one by one, in the archive's order.
    expect(result.errors.map((error) => error.path)).toEqual(evil);
    expect(result.errors[2]?.message).toBe('team:Agents/x.md is not a place for a file in this workspace.');
    expect([await paths(), await files.walk('team:')]).toEqual([['fine.md'], []]);
    const machinery = await importWorkspace(engine, { kind: 'notion', path, destination: 'team:Agents' });
    // The destination itself is refused here, so fine.md fails along with the other six.
    expect(machinery).toMatchObject({ pages: 0, errors: { length: 7 } });
    await writeFile(path, 'no archive');
    await expect(importWorkspace(engine, { kind: 'notion', path })).rejects.toThrow('That archive is damaged.');
  });
});

describe('a run', () => {
  const names = Array.from({ length: 10 }, (_, index) => `${index}.md`);

  it('stops when asked, and keeps what it wrote', async () => {
    await put(Object.fromEntries(names.map((name) => [name, name])));
    const seen: number[] = [];
    const result = await importWorkspace(
      engine,
      { kind: 'markdown', path: source },
      { onProgress: (done) => seen.push(done), shouldCancel: () => seen.length === 3 },
    );
    // Cancelling is asked about between batches, and a batch holds one item until eight are done,
    // so the run stops at exactly three.
    expect(result).toMatchObject({ pages: 3, cancelled: true, total: 10 });
    expect([seen, (await paths()).length]).toEqual([[1, 2, 3], 3]);
  });

  it('only counts when dry', async () => {
    await put({ 'a.md': '', 'b.md': '', 'c.png': '' });
    await files.writeAtomic('a.md', 'mine');
    const result = await importWorkspace(engine, { kind: 'markdown', path: source }, { dryRun: true });
    // A dry run still looks for taken places, so a.md is skipped and only b.md and c.png are
    // counted.
    expect(result).toMatchObject({ pages: 1, assets: 1, skipped: ['a.md'] });
    expect(await paths()).toEqual(['a.md']);
  });

  it('goes on after a failure, but needs a source', async () => {
    await put({ 'a.md': '', 'b.md': '' });
    const failing: ImportTarget = {
      files,
      async pageWrite(path, ...rest) {
        if (path === 'a.md') throw new Error('no');
        await engine.pageWrite(path, ...rest);
      },
    };
    // A failing item is recorded and the run goes on to b.md; a missing source rejects the whole
    // call before there is a result.
    const result = await importWorkspace(failing, { kind: 'markdown', path: source });
    expect(result).toMatchObject({ pages: 1, errors: [{ path: 'a.md', message: 'no' }] });
    const missing = join(root, 'missing');
    await expect(importWorkspace(engine, { kind: 'markdown', path: missing })).rejects.toThrow(
      `not a folder: ${missing}`,
    );
  });
});
