import { statSync, type Dirent } from 'node:fs';
import {
  access,
  appendFile,
  lstat,
  mkdir,
  open,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
} from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { copyFileNew, type LastStep, linkFileNew, NameTaken, writeFileAtomic, writeFileNew } from './atomic-write.ts';
import {
  entriesIn,
  type Entry,
  hiddenFromListing,
  inTurns,
  type Outlined,
  prefixOf,
  readableEntries,
} from './listing.ts';
import { makeFolder } from './make-folder.ts';
import { movePath, replaceTreePath } from './move-path.ts';
import { resolveInside } from './resolve-inside.ts';
import { decodeText } from './text-encoding.ts';

export interface FileStat {
  mtimeMs: number;
  size: number;
  directory: boolean;
}

/** Reads and writes below one folder. Paths are relative to it, with "/" on every platform, and never leave it. */
export class FolderStore {
  readonly root: string;

  constructor(root: string) {
    this.root = root;
  }

  abs(path: string): string {
    return resolveInside(this.root, path);
  }

  async read(path: string): Promise<string> {
    return decodeText(await readFile(this.abs(path)));
  }

  async readBinary(path: string): Promise<Uint8Array> {
    return readFile(this.abs(path));
  }

  /** The first bytes of a file, however long it is. */
  async readStart(path: string, length: number): Promise<Uint8Array> {
    const file = await open(this.abs(path), 'r');
    try {
      const size = Math.min(length, (await file.stat()).size);
      const { bytesRead, buffer } = await file.read(Buffer.alloc(size), 0, size, 0);
      return buffer.subarray(0, bytesRead);
    } finally {
      await file.close();
    }
  }

  async exists(path: string): Promise<boolean> {
    try {
      await access(this.abs(path));
      return true;
    } catch {
      return false;
    }
  }

  /** Whether something stands at the path under just this spelling, on volumes that ignore letter case too. */
  async named(path: string): Promise<boolean> {
    try {
      return await isSpelledSo(this.abs(path));
    } catch {
      return false;
    }
  }

  /** Gives an entry that the volume spells otherwise the asked spelling. */
  async respell(path: string): Promise<void> {
    const target = this.abs(path);
    try {
      if (await isSpelledSo(target)) return;
      await rename(join(dirname(target), basename(await realpath(target))), target);
    } catch {
      // Nothing there, or a name that the volume will not change: the file is still found under either spelling.
    }
  }

  async stat(path: string): Promise<FileStat> {
    const found = await stat(this.abs(path));
    return { mtimeMs: found.mtimeMs, size: found.size, directory: found.isDirectory() };
  }

  async writeAtomic(path: string, data: string | Uint8Array, lastStep?: LastStep): Promise<void> {
    await writeFileAtomic(this.abs(path), data, lastStep);
  }

  async writeBinary(path: string, data: Uint8Array): Promise<void> {
    await writeFileAtomic(this.abs(path), data);
  }

  /** Create-only: a taken name is refused with `NameTaken`. */
  async writeNew(path: string, data: string | Uint8Array): Promise<void> {
    await named(path, writeFileNew(this.abs(path), data));
  }

  async copyIn(source: string, path: string): Promise<void> {
    await named(path, copyFileNew(source, this.abs(path)));
  }

  async linkIn(source: string, path: string): Promise<void> {
    await named(path, linkFileNew(source, this.abs(path)));
  }

  /** Appends and answers the whole file's size afterwards. */
  async append(path: string, text: string, options: { sync?: boolean } = {}): Promise<number> {
    const target = this.abs(path);
    await makeFolder(dirname(target));
    if (options.sync) {
      const file = await open(target, 'a');
      try {
        await file.appendFile(text);
        await file.sync();
      } finally {
        await file.close();
      }
    } else {
      await appendFile(target, text);
    }
    return (await stat(target)).size;
  }

  async move(from: string, to: string): Promise<void> {
    await movePath(this.abs(from), this.abs(to));
  }

  async replaceTree(from: string, to: string): Promise<void> {
    await replaceTreePath(this.abs(from), this.abs(to));
  }

  async delete(path: string): Promise<void> {
    await rm(this.abs(path), { force: true });
  }

  async deleteTree(path: string): Promise<void> {
    const target = this.abs(path);
    if (target === resolve(this.root)) throw new Error('refusing to delete a store root');
    await rm(target, { recursive: true, force: true });
  }

  async mkdirp(path: string): Promise<void> {
    await makeFolder(this.abs(path));
  }

  async mkdir(path: string): Promise<void> {
    await mkdir(this.abs(path)).catch((error: unknown) => {
      throw errorCode(error) === 'EEXIST' ? new NameTaken(path) : error;
    });
  }

  /** A folder's direct children; none when it cannot be listed. */
  async readDir(path = ''): Promise<Entry[]> {
    return inTurns(entriesIn(this.abs(path), prefixOf(path), false));
  }

  /** Everything below a folder, each folder before what it holds. */
  async walk(path = ''): Promise<Entry[]> {
    return inTurns(entriesIn(this.abs(path), prefixOf(path), true));
  }

  /** The same without sizes. A file whose time is known is not looked at, which takes most of a walk. */
  async outline(path: string, timeOf: (path: string) => number | undefined): Promise<Outlined[]> {
    return inTurns(entriesIn(this.abs(path), prefixOf(path), true, timeOf));
  }

  /** The files below a folder whose path is wanted, all in one turn and without a look at the others. */
  filesSync(wanted: (path: string) => boolean): Entry[] {
    const found: Entry[] = [];
    const visit = (folder: string, prefix: string): void => {
      for (const entry of readableEntries(folder)) {
        const child = prefix + entry.name;
        if (hiddenFromListing(entry.name)) continue;
        if (entry.isDirectory()) visit(folder + sep + entry.name, `${child}/`);
        else if (entry.isFile() && wanted(child)) {
          const file = statSync(folder + sep + entry.name, { throwIfNoEntry: false });
          if (file) found.push({ path: child, kind: 'file', mtimeMs: file.mtimeMs, size: file.size });
        }
      }
    };
    visit(resolve(this.root), '');
    return found;
  }

  /** The symbolic links below a folder, which the listings leave out. */
  async links(path = ''): Promise<string[]> {
    const found: string[] = [];
    for (const entry of await this.#list(path)) {
      const child = prefixOf(path) + entry.name;
      if (entry.isSymbolicLink()) found.push(child);
      else if (entry.isDirectory()) found.push(...(await this.links(child)));
    }
    return found;
  }

  async #list(path: string): Promise<Dirent[]> {
    const folder = this.abs(path);
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    return entries.filter((entry) => !hiddenFromListing(entry.name));
  }
}

async function isSpelledSo(target: string): Promise<boolean> {
  const real = basename(await realpath(target));
  return real.normalize('NFC') === basename(target).normalize('NFC') || (await lstat(target)).isSymbolicLink();
}

/** Reports a taken name by the path that was asked for, not by its place on this machine. */
async function named(path: string, creating: Promise<void>): Promise<void> {
  await creating.catch((error: unknown) => {
    throw error instanceof NameTaken ? new NameTaken(path) : error;
  });
}
