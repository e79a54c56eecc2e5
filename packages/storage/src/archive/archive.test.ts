/*
 * Exercises fetching, unpacking and checking of archives. Each test gets a fresh root folder with
 * an empty temp inside it, and TMPDIR points there, so whatever is left behind or written outside
 * an unpacked folder shows up in a directory listing. Archives are built in memory, the odd ones
 * byte by byte with the tar helper. Download tests talk to a local HTTP server whose reply they
 * set through one shared variable.
 */
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { strToU8, zipSync, type Zippable } from 'fflate';
import { create } from 'tar';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  archiveUrl,
  capGuard,
  download,
  existingLocalSourceFolder,
  extract,
  filesUnder,
  MAX_DOWNLOAD_BYTES,
  PLUGIN_SKIP_DIRS,
  resolveSubpath,
  sharedTopFolder,
  sweepStaleTempDirs,
  TEMP_PREFIX,
  unsafeBundlePathReason,
} from './index.ts';
import { openZip } from './zip-entries.ts';

/**
 * Read before TMPDIR is changed, because tmpdir() looks at the variable at each call; it is also
 * the value to put back.
 */
const realTemp = tmpdir();
let root: string;
/** The system's temporary folder as the code under test sees it: empty, and nobody else's. */
let temp: string;

beforeEach(async () => {
  root = await mkdtemp(join(realTemp, 'archive-'));
  temp = join(root, 'temp');
  await mkdir(temp);
  process.env.TMPDIR = temp;
});
afterEach(async () => {
  process.env.TMPDIR = realTemp;
  await rm(root, { recursive: true, force: true });
});

const listed = async (folder: string): Promise<string[]> =>
  (await filesUnder(folder)).map((path) => relative(folder, path)).toSorted();
const zip = (names: string[]): Uint8Array =>
  zipSync(Object.fromEntries(names.map((name) => [name, strToU8(name)])) as Zippable);

/** A tar with entries that no honest program writes. */
function tar(entries: { name: string; type?: string; link?: string; text?: string; size?: number }[]): Uint8Array {
  // A size given apart from the text lets an entry declare more bytes than the archive holds.
  const blocks = entries.flatMap(({ name, type = '0', link = '', text = '', size = text.length }) => {
    const header = Buffer.alloc(512);
    header.write(name, 0);
    header.write('0000644\0', 100);
    header.write(`${size.toString(8).padStart(11, '0')}\0`, 124);
    // The checksum is defined over a header whose checksum field holds eight spaces, so these must
    // be there before the sum is taken and are overwritten after it.
    header.write('        ', 148);
    header.write(type, 156);
    header.write(link, 157);
    header.write('ustar\0' + '00', 257);
    const sum = header.reduce((total, byte) => total + byte, 0);
    header.write(`${sum.toString(8).padStart(6, '0')}\0 `, 148);
    // Content fills whole blocks of 512 bytes: 2000 characters take 4 blocks, and an empty text
    // none.
    const body = Buffer.alloc(Math.ceil(text.length / 512) * 512);
    body.write(text);
    return [header, body];
  });
  return Buffer.concat([...blocks, Buffer.alloc(1024)]);
}

describe('unpacking', () => {
  it('removes the folder that holds everything', async () => {
    expect(await listed(await extract(zip(['top/a.md', 'top/b/c.md']), 'x'))).toEqual(['a.md', 'b/c.md']);
    // A file beside the folder means there is no single top, so nothing is cut off. The address
    // says tar, but the first two bytes say zip, and they decide.
    expect(await listed(await extract(zip(['top/a.md', 'b.md']), 'x.tar.gz'))).toEqual(['b.md', 'top/a.md']);

    await mkdir(join(root, 'repo/docs'), { recursive: true });
    await writeFile(join(root, 'repo/docs/a.md'), 'text');
    await symlink('/etc/passwd', join(root, 'repo/link'));
    const packed = await new Response(create({ gzip: true, cwd: root }, ['./repo'])).bytes();
    const folder = await extract(packed, 'x.tar.gz');
    expect([await readdir(folder), await readFile(join(folder, 'docs/a.md'), 'utf8')]).toEqual([['docs'], 'text']);
  });

  it.each(['../up', 'a/../../up', '/abs', 'C:\\abs', 'a\\..\\..\\up', 'c:up'])(
    'refuses a zip with %s',
    async (name) => {
      await expect(extract(zip(['fine', name]), 'x')).rejects.toThrow('That archive escapes its own folder.');
      expect(await readdir(temp)).toEqual([]);
      expect(await readdir(root)).toEqual(['temp']);
    },
  );

  // Unlike a zip, which fails as a whole, a tar loses just the offending entries. The link called
  // way is not written, so way/up creates a real folder of that name and stays inside.
  it('leaves out what leads out of a tar', async () => {
    const folder = await extract(
      tar([
        { name: 'fine', text: 'fine' },
        { name: '../up', text: 'evil' },
        { name: '/abs', text: 'evil' },
        { name: 'way', type: '2', link: '..' },
        { name: 'way/up', text: 'inside' },
        { name: 'hard', type: '1', link: '/etc/passwd' },
        { name: 'pipe', type: '6' },
      ]),
      'x.tar',
    );
    expect(await listed(folder)).toEqual(['fine', 'way/up']);
    expect(await readdir(root)).toEqual(['temp']);
  });

  it('keeps within its limits', async () => {
    const names = Array.from({ length: 1000 }, (_, index) => `${index}`);
    expect(await readdir(await extract(zip(names), 'x'))).toHaveLength(1000);
    const tooMany = 'That archive has more than 1000 files.';
    const tooMuch = 'That archive unpacks to more than 25 MiB.';
    await expect(extract(zip([...names, 'more']), 'x')).rejects.toThrow(tooMany);
    await expect(extract(tar([...names, 'more'].map((name) => ({ name }))), 'x')).rejects.toThrow(tooMany);
    const bomb = new Uint8Array(26 * 1024 * 1024);
    await expect(extract(zipSync({ bomb }), 'x')).rejects.toThrow(tooMuch);
    // The header declares 4 GiB and no content follows, so the error has to come from the declared
    // size, before content is read.
    await expect(extract(tar([{ name: 'bomb', size: 2 ** 32 }]), 'x')).rejects.toThrow(tooMuch);
    // The one folder belongs to the first, successful call; the calls that failed made none.
    expect(await readdir(temp)).toHaveLength(1);
    const count = capGuard('folder');
    // The limit itself is allowed: 25 MiB passes and one more byte fails.
    count(25 * 1024 * 1024);
    expect(() => count(1)).toThrow('That folder holds more than 25 MiB.');
  });

  // The first two lack the zip signature and are read as tars; the third begins with it. The cut
  // tar keeps its header and 512 of the 2000 bytes it promises.
  it.each([
    ['a web page', strToU8('<html>Sign in</html>'.repeat(100))],
    ['half a tar', tar([{ name: 'a', text: 'x'.repeat(2000) }]).subarray(0, 1024)],
    ['half a zip', zip(['a', 'b']).subarray(0, 60)],
  ])('fails on %s', async (_, bytes) => {
    await expect(extract(bytes, 'x.tar.gz')).rejects.toThrow(/./);
    expect(await readdir(temp)).toEqual([]);
  });

  // A leading ./ is dropped first, so ./a/b and a/ both yield a/. A file at the top or a path
  // beginning with a slash leaves no shared folder.
  it.each([
    [['./a/b', 'a/'], 'a/'],
    [['a/b', 'c/d'], ''],
    [['a/b', 'c'], ''],
    [['/a/b'], ''],
    [[], ''],
  ])('finds the folder that %j share', (names, top) => expect(sharedTopFolder(names)).toBe(top));
});

describe('downloads', () => {
  let answer: RequestListener;
  let origin: string;
  // The handler looks up answer at each request, so a test can swap it while the server runs.
  const server = createServer((request, response) => answer(request, response));
  beforeEach(async () => {
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  });
  afterEach(() => {
    // Connections still open, such as one that fetch keeps alive, would hold up the closing of the
    // server.
    server.closeAllConnections();
    server.close();
  });

  it('takes what is small enough', async () => {
    answer = ({ url, headers }, response) => {
      if (url === '/moved') response.writeHead(302, { location: '/file' }).end();
      else response.end(`${headers['user-agent']} ${headers['accept-encoding']}`);
    };
    expect(Buffer.from(await download(`${origin}/moved`)).toString()).toBe('corvelane identity');
    answer = (_, response) => response.writeHead(404).end('no');
    await expect(download(`${origin}/a`)).rejects.toThrow(`${origin}/a answered 404.`);
  });

  it('stops what is too large, declared or not', async () => {
    // Headers are sent without a body, so the refusal can rest on the declared length alone.
    answer = (_, response) => response.writeHead(200, { 'content-length': MAX_DOWNLOAD_BYTES + 1 }).flushHeaders();
    await expect(download(origin)).rejects.toThrow('That download is over 10 MiB.');
    // Chunks of 256 KiB without a declared length: 40 make exactly 10 MiB, and the 41st goes over.
    // The writing goes on until the connection is dropped.
    const chunk = Buffer.alloc(1 << 18);
    answer = (_, response) => {
      const more = (): void => {
        if (!response.destroyed) response.write(chunk, () => setImmediate(more));
      };
      more();
    };
    await expect(download(origin)).rejects.toThrow('That download is over 10 MiB.');
  });

  it('asks the source where its archives are', async () => {
    const github = { type: 'github', url: 'https://github.com/owner/name.git' } as const;
    expect(await archiveUrl(github)).toBe('https://codeload.github.com/owner/name/tar.gz/HEAD');
    expect(await archiveUrl({ ...github, ref: 'release/1 0' })).toMatch(/\/tar\.gz\/release\/1%200$/);
    expect(await archiveUrl({ type: 'github', url: 'https://github.com/owner' })).toBeNull();
    expect(await archiveUrl({ type: 'git', url: 'https://x.org/a.git' })).toBeNull();

    const gitlab = { type: 'gitlab', url: `${origin}/group/sub/name.git` } as const;
    const archive = (ref: string): string => `${origin}/group/sub/name/-/archive/${ref}/archive.tar.gz`;
    // GitLab's API takes the whole project path as one encoded segment; for another address the
    // branch would be a question mark and the next check would fail.
    answer = ({ url }, response) =>
      response.end(JSON.stringify({ default_branch: url === '/api/v4/projects/group%2Fsub%2Fname' ? 'trunk' : '?' }));
    expect(await archiveUrl(gitlab)).toBe(archive('trunk'));
    answer = (_, response) => response.writeHead(404).end();
    expect(await archiveUrl(gitlab)).toBe(archive('main'));
    expect(await archiveUrl({ ...gitlab, ref: 'v1' })).toBe(archive('v1'));
  });
});

describe('bundles', () => {
  it.each([
    ['a/node_modules/b.js', 'node_modules/ is not part of a bundle', 'node_modules/ is not part of a bundle'],
    ['dist/main.txt', 'dist/ is not part of a bundle', null],
    [
      'a:b/c',
      'the workspace cannot store the folder \u201ca:b\u201d',
      'the workspace cannot store the folder \u201ca:b\u201d',
    ],
    [
      'con',
      'the workspace cannot store the name \u201ccon\u201d',
      'the workspace cannot store the name \u201ccon\u201d',
    ],
    ['SKILL.md', null, null],
  ])('judges %s', (path, reason, pluginReason) => {
    expect([unsafeBundlePathReason(path), unsafeBundlePathReason(path, PLUGIN_SKIP_DIRS)]).toEqual([
      reason,
      pluginReason,
    ]);
  });

  it('finds folders on this computer, and inside a source', async () => {
    const file = join(root, 'file');
    await writeFile(file, '');
    const source = (localPath: string) => existingLocalSourceFolder({ type: 'local', url: localPath, localPath });
    expect(await source(temp)).toBe(temp);
    await expect(source(join(root, 'none'))).rejects.toThrow(`There is no folder at ${join(root, 'none')}.`);
    await expect(source(file)).rejects.toThrow('`local:` needs a folder, not a file.');
    expect([resolveSubpath(root), resolveSubpath(root, 'a/b')]).toEqual([root, join(root, 'a/b')]);
    for (const path of ['..', '../x', '/etc']) {
      expect(() => resolveSubpath(root, path)).toThrow('That path escapes the repository.');
    }
  });
});

// The limit is 10 minutes: the folder aged 11 goes, the one aged 9 stays, and other stays at 99
// because it lacks the prefix.
it('sweeps away only its own old folders', async () => {
  const minutesAgo = (minutes: number): Date => new Date(Date.now() - minutes * 60_000);
  for (const [name, age] of [
    [`${TEMP_PREFIX}old`, 11],
    [`${TEMP_PREFIX}new`, 9],
    ['other', 99],
  ] as const) {
    await mkdir(join(temp, name));
    await utimes(join(temp, name), minutesAgo(age), minutesAgo(age));
  }
  await sweepStaleTempDirs(10 * 60_000);
  expect((await readdir(temp)).toSorted()).toEqual([`${TEMP_PREFIX}new`, 'other']);
});

it('does not open an archive that would fill the disk', () => {
  // Zeros pack so tightly that 200 times the archive's size stays below 64 MiB; the floor of 64
  // MiB applies, and 65 exceeds it.
  const bomb = zipSync({ 'a.png': new Uint8Array(65 * 1024 * 1024) });
  expect(() => openZip(bomb)).toThrow('far more than it should');
});
