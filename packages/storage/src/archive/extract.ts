/*
 * Turns the bytes of an archive into a folder of files. The whole archive is read into memory
 * first, with names checked and sizes counted on the way; then the temporary folder is made and
 * filled, and a failure while filling removes it again. Both readers return the same shape but
 * differ on escaping names: a zip is refused, a tar loses those entries.
 */
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { resolveInside } from '../resolve-inside.ts';
import { capGuard } from './caps.ts';
import { removeTempDir, TEMP_PREFIX } from './temp-folders.ts';

const ESCAPES = 'That archive escapes its own folder.';

interface Unpacked {
  /** Of all entries, also of those that are left out. */
  names: string[];
  files: { name: string; bytes: Uint8Array }[];
}

/** Unpacks a zip or a tar into a new temporary folder, which is the caller's to remove. */
export async function extract(bytes: Uint8Array, address: string): Promise<string> {
  // The two bytes are PK, the start of a zip, so one whose address lacks the ending is still
  // recognised.
  const isZip = address.endsWith('.zip') || (bytes[0] === 0x50 && bytes[1] === 0x4b);
  const { names, files } = await (isZip ? unzip(bytes) : untar(bytes));
  const top = sharedTopFolder(names);
  const folder = await mkdtemp(join(tmpdir(), TEMP_PREFIX));
  const made = new Set([folder]);
  try {
    for (const { name, bytes: content } of files) {
      // With a shared top of top/, the name ./top/b/c.md becomes b/c.md; the ./ goes first, as the
      // top was found without it.
      const place = resolveInside(folder, withoutDotSlash(name).slice(top.length));
      if (place === folder) throw new Error(ESCAPES);
      const parent = dirname(place);
      if (!made.has(parent)) await mkdir(parent, { recursive: true });
      made.add(parent);
      await writeFile(place, content);
    }
    return folder;
  } catch (error) {
    await removeTempDir(folder);
    throw error;
  }
}

async function unzip(bytes: Uint8Array): Promise<Unpacked> {
  const { unzipSync } = await import('fflate');
  const names: string[] = [];
  const count = capGuard('archive');
  // No entry unpacks to more than the size it declares, which is counted before.
  const entries = unzipSync(bytes, {
    filter({ name, originalSize }) {
      // Noted before folders are dropped, since sharedTopFolder judges by them too.
      names.push(name);
      if (name.endsWith('/')) return false;
      if (escapes(name)) throw new Error(ESCAPES);
      count(originalSize);
      return true;
    },
  });
  return { names, files: Object.entries(entries).map(([name, content]) => ({ name, bytes: content })) };
}

const REGULAR_FILES: ReadonlySet<string> = new Set(['File', 'OldFile', 'ContiguousFile']);

async function untar(bytes: Uint8Array): Promise<Unpacked> {
  const { entries } = await import('tar');
  const unpacked: Unpacked = { names: [], files: [] };
  const count = capGuard('archive');
  let damage: string | undefined;
  const onwarn = (code: string, message: string | Error): void => {
    // Other warnings are tolerated. The first of this kind is kept and thrown after the loop, so a
    // damaged tar fails instead of yielding part of its files.
    if (code === 'TAR_BAD_ARCHIVE') damage ??= message instanceof Error ? message.message : message;
  };
  for await (const entry of entries(bytes, { onwarn })) {
    unpacked.names.push(entry.path);
    if (!REGULAR_FILES.has(entry.type) || escapes(entry.path)) continue;
    count(entry.size);
    unpacked.files.push({ name: entry.path, bytes: await entry.bytes() });
  }
  if (damage !== undefined) throw new Error(`That archive cannot be read: ${damage}.`);
  return unpacked;
}

function escapes(name: string): boolean {
  const path = name.replaceAll('\\', '/');
  return path.startsWith('/') || /^[a-z]:/i.test(path) || path.split('/').includes('..');
}

const withoutDotSlash = (name: string): string => name.replace(/^\.\//, '');

/** The one folder, with its "/", that holds everything in an archive; the empty text when there is none. */
export function sharedTopFolder(names: readonly string[]): string {
  // A file at the top yields the empty text, which rules out a shared folder: a/b and c give two
  // members.
  const tops = new Set(names.map((name) => /^[^/]+\//.exec(withoutDotSlash(name))?.[0] ?? ''));
  const [top = ''] = tops;
  return tops.size === 1 ? top : '';
}
