/*
 * Runs skill import, skill file writing and directory search against real files and a real HTTP
 * server, with nothing mocked. Before each test a new root folder is made, holding a source folder
 * to import from and a temp folder that TMPDIR points to, and the server starts with an empty
 * `served`. The tests fill these through `put` or by assigning `served`, then compare previews by
 * way of `found`. After each test TMPDIR is put back before the root is removed.
 */
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Engine } from '../engine/engine.ts';
import { installImport, readImportFile } from './install-import.ts';
import { discardImport, previewImport, type SkillImportPreview } from './preview-import.ts';
import { searchSkills } from './search-skills.ts';
import { writeSkillFile } from './write-skill-file.ts';

/**
 * Read once before a test changes TMPDIR, since tmpdir() looks at the environment on each call. It
 * is also what afterEach restores.
 */
const realTemp = tmpdir();
let root: string;
let temp: string;
let folder: string;
/** What the server answers, by path. */
let served: Record<string, Uint8Array | string>;
let origin: string;
/**
 * The url carries the query string too, so a search needs its whole "?q=…" in the key. A path that
 * is not in `served` gets a 404 with an empty body, while an empty string would still be a 200.
 */
const server = createServer(({ url = '' }, response) => {
  const answer = served[url];
  response.writeHead(answer === undefined ? 404 : 200).end(answer);
});

beforeEach(async () => {
  root = await mkdtemp(join(realTemp, 'skills-'));
  [temp, folder] = [join(root, 'temp'), join(root, 'source')];
  for (const dir of [temp, folder]) await mkdir(dir);
  // Folders that an import makes under tmpdir() land here, which lets a test list `temp` to see
  // whether any were left behind.
  process.env.TMPDIR = temp;
  served = {};
  // Port 0 has the system pick a free port. The number is known only after "listening", so
  // `origin` is built after that wait.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(async () => {
  process.env.TMPDIR = realTemp;
  server.close();
  await rm(root, { recursive: true, force: true });
});

/**
 * The line after the frontmatter matters as well: "Text\n" is what readImportFile has to return
 * for such a page.
 */
const page = (name: string, description = 'Does it'): string =>
  `---\nname: ${name}\ndescription: ${description}\n---\nText\n`;

async function put(files: Record<string, string | Uint8Array>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
}
/**
 * Puts key, name and file list into one string, so a single comparison also checks the order of
 * skills and of files.
 */
const found = ({ skills }: SkillImportPreview): string[] =>
  skills.map(({ key, name, files }) => `${key} (${name}): ${files.join(' ')}`);

const NOTHING = 'No SKILL.md with a name and a description was found there.';

test('a folder is searched for skills, five levels deep', async () => {
  // `five` lies five folders down and is found, `six` lies one deeper and is not. `vague` lacks a
  // description and `dist` is passed over. Beta's inner page counts as one of beta's files and not
  // as a skill of its own, and its node_modules are left out of the list.
  await put({
    'skills/beta/SKILL.md': page('B'),
    'skills/beta/scripts/run.py': 'print()',
    'skills/beta/node_modules/x.js': '',
    'skills/beta/inner/SKILL.md': page('Inner'),
    'skills/alpha/SKILL.md': page('A'),
    'skills/vague/SKILL.md': '---\nname: Vague\n---\n',
    'dist/gamma/SKILL.md': page('Built'),
    '1/2/3/4/five/SKILL.md': page('Five'),
    '1/2/3/4/5/six/SKILL.md': page('Six'),
  });
  const preview = await previewImport(`local:${folder}`);
  expect(found(preview)).toEqual([
    'five (Five): SKILL.md',
    'alpha (A): SKILL.md',
    'beta (B): SKILL.md inner/SKILL.md scripts/run.py',
  ]);
  // "b" is neither beta's key nor its folder, but it equals the page's name "B" when case is
  // ignored. "A" does not match, so one skill is left.
  expect(found(await previewImport(`local:${folder}@b`))).toHaveLength(1);
  await expect(previewImport(`local:${folder}@none`)).rejects.toThrow(NOTHING);
  await expect(previewImport(`local:${folder}/gone`)).rejects.toThrow(`There is no folder at ${folder}/gone.`);
  // Discarding must remove only what was fetched: a local source is the person's own folder and
  // has to survive.
  await discardImport(preview);
  expect(await readdir(folder)).toContain('skills');
});

test('archives and single pages are fetched, and leave nothing behind', async () => {
  const zip = (files: Record<string, string>): Uint8Array =>
    zipSync(Object.fromEntries(Object.entries(files).map(([path, text]) => [path, strToU8(text)])));
  // "/download" has no archive ending and is recognised by its first bytes. "/page" is no archive,
  // so it is stored as a SKILL.md, and without a name and description it yields no skill. For
  // "/repo.zip" the expected key comes from the page's name and not from "repo-main".
  served = {
    '/repo.zip': zip({ 'repo-main/SKILL.md': page('Tidy Notes'), 'repo-main/a.txt': 'a' }),
    '/download': zip({ 'top/skills/one/SKILL.md': page('One') }),
    '/tidy-notes/SKILL.md': page('Tidy'),
    '/tool.md': page('Tool'),
    '/page': '<html>Sign in</html>',
  };
  for (const [path, skill] of [
    ['/repo.zip', 'tidy-notes (Tidy Notes): SKILL.md a.txt'],
    ['/download', 'one (One): SKILL.md'],
    ['/tidy-notes/SKILL.md', 'tidy-notes (Tidy): SKILL.md'],
    ['/tool.md', 'tool (Tool): SKILL.md'],
  ]) {
    const preview = await previewImport(origin + path);
    expect(found(preview)).toEqual([skill]);
    await discardImport(preview);
  }
  await expect(previewImport(`${origin}/page`)).rejects.toThrow(NOTHING);
  await expect(previewImport(`${origin}/gone`)).rejects.toThrow(`${origin}/gone answered 404.`);
  await expect(previewImport('git@example.org:a/b.git')).rejects.toThrow(
    'That source cannot be fetched without git. Supported: GitHub, GitLab, skills.sh, a direct SKILL.md or archive URL, and local:/path.',
  );
  // Checked after the failing imports as well, so a source that was fetched but held no skill must
  // have cleaned up too.
  expect(await readdir(temp)).toEqual([]);
});

test('chosen skills are written, and what cannot be kept is named', async () => {
  // 0x89 cannot begin a UTF-8 character, so these bytes are no text and the preview answers null
  // for them.
  const picture = Uint8Array.of(0x89, 0x50, 0xff);
  await put({
    'a/note/SKILL.md': page('First'),
    'a/note/picture.png': picture,
    'a/note/con.txt': 'x',
    'b/note/SKILL.md': page('Second'),
    'con/SKILL.md': page('Reserved'),
    'other/SKILL.md': page('Other'),
  });
  const preview = await previewImport(`local:${folder}`);
  expect(await readImportFile(preview, 'note', 'SKILL.md')).toBe('Text\n');
  expect(await readImportFile(preview, 'note', 'picture.png')).toBeNull();
  // That path does lead to an existing file of the source. It is refused because it is not in the
  // list of files for `note`.
  await expect(readImportFile(preview, 'note', '../../other/SKILL.md')).rejects.toThrow(
    'The preview holds no file ../../other/SKILL.md for note.',
  );
  const written: string[] = [];
  // The writer only records paths, so no workspace is needed. "missing" matches no skill and shows
  // up in neither list. Both `note` folders match the one key: the first is installed, the second
  // is reported as a duplicate.
  const result = await installImport(preview, ['note', 'con', 'missing'], async (path) => void written.push(path));
  expect(result).toEqual({
    installed: ['note'],
    skipped: [
      'note/con.txt: the workspace cannot store the name “con.txt”',
      'note: duplicate key',
      'con: not a usable skill key',
    ],
  });
  expect(written).toEqual(['team:Skills/note/SKILL.md', 'team:Skills/note/picture.png']);
});

test('whatever a skill’s file replaces can be had back', async () => {
  const ada = { kind: 'user' as const, id: 'ada' };
  const engine = await Engine.open(join(root, 'workspace'), { userActor: ada });
  try {
    const at = (name: string): string => `team:Skills/note/${name}`;
    const write = (name: string, content: string | Uint8Array) =>
      writeSkillFile(engine, at(name), Buffer.from(content), ada);
    // 0xff never occurs in UTF-8, so both count as binary. They differ in the last byte only.
    const [old, newer] = [Uint8Array.of(0xff, 0, 1), Uint8Array.of(0xff, 0, 2)];
    // Each row writes twice to one path. The second `data.bin` row writes bytes that already stand
    // there, so it must add nothing to the trash, where one `data.bin` is expected. `mixed` goes
    // from bytes to text and `photo.png` from text to bytes, and each must send its first content
    // to the trash.
    for (const [name, first, second] of [
      ['SKILL.md', 'One', 'Two'],
      ['run.py', 'one()', 'two()'],
      ['data.bin', old, newer],
      ['data.bin', newer, newer],
      ['mixed', old, 'now text'],
      ['photo.png', 'no picture', newer],
    ] as const) {
      await write(name, first);
      await write(name, second);
      const now = await readFile(join(root, 'workspace/Team/Skills/note', name));
      expect(now).toEqual(Buffer.from(second));
    }
    // The newest change comes first, and the first write counts as a change from empty text.
    const texts = engine.checkpoints.list({ pagePath: at('run.py') }).map(({ before, after }) => [before, after]);
    expect(texts).toEqual([
      ['one()', 'two()'],
      ['', 'one()'],
    ]);
    expect(engine.checkpoints.list({ pagePath: at('SKILL.md') })).toHaveLength(2);
    const trash = await engine.trashList();
    expect(trash.map(({ originalPath }) => originalPath).toSorted()).toEqual(
      ['data.bin', 'mixed', 'photo.png'].map(at),
    );
    const { id } = trash.find(({ originalPath }) => originalPath.endsWith('data.bin'))!;
    // The newer `data.bin` still stands at the original place, so the path to read is taken from
    // the answer.
    const { path } = await engine.trashRestore(id, ada);
    expect(new Uint8Array(await engine.files.readBinary(path))).toEqual(old);
  } finally {
    // Runs on failure too, so the engine is closed before afterEach deletes the workspace beneath
    // it.
    await engine.shutdown();
  }
});

test('the public directory is searched for repositories', async () => {
  const skill = { skillId: 'tidy', installs: 5, more: true };
  // The key has to match the request exactly: URLSearchParams writes the space as "+", and `q`
  // comes before `limit`. Any other form would get a 404.
  served['/api/search?q=tidy+notes&limit=20'] = JSON.stringify({
    skills: [
      { ...skill, source: 'ada/skills' },
      { ...skill, source: 'https://example.org/x' },
    ],
  });
  expect(await searchSkills(origin, 'tidy notes')).toEqual([
    { source: 'ada/skills@tidy', key: 'tidy', repository: 'ada/skills', installs: 5 },
  ]);
  // Valid JSON without `skills`, so it is the schema that rejects it and not the parser.
  served['/api/search?q=odd&limit=20'] = '{}';
  await expect(searchSkills(origin, 'odd')).rejects.toThrow('The skills directory answered in a form');
});
