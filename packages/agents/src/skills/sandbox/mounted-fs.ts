// Workspace files inside the sandbox. What a command writes to them is noted, and carried out when it has ended.
import { InMemoryFs, MountableFs, type FileContent, type FsStat, type IFileSystem, type MkdirOptions } from 'just-bash';
import { mountPathOf } from './places.ts';
import type { SandboxSpec, WrittenFile } from './wire.ts';

/** Of each file system. Bytes lie outside the memory that the process limits by itself. */
export const MOST_BYTES = 256 * 1024 * 1024;

type Encoding = Parameters<IFileSystem['writeFile']>[2];
export type ReadFile = (sandboxPath: string) => Promise<Uint8Array>;

/** Has no code, since its words are for the script, which expects them as a shell says them. */
class AccessError extends Error {
  constructor(verb: string, where: string) {
    super(`EACCES: cannot ${verb} inside the ${where} mount`);
  }
}

class MountedFs extends InMemoryFs {
  readonly name: string;
  readonly dirty = new Set<string>();
  writable = false;
  /** Sizes of files that nobody has read yet. */
  readonly #unread = new Map<string, number>();

  constructor(name: string) {
    super({}, { maxTotalBytes: MOST_BYTES });
    this.name = name;
  }

  allowWrites(): void {
    this.writable = true;
  }

  offer(path: string, size: number | undefined, read: () => Promise<Uint8Array>): void {
    this.writeFileLazy(path, read);
    if (size !== undefined) this.#unread.set(path, size);
  }

  /** By itself, the file system would read a file to tell its size. */
  override async stat(path: string): Promise<FsStat> {
    return this.#unreadStat(path) ?? super.stat(path);
  }

  override async lstat(path: string): Promise<FsStat> {
    return this.#unreadStat(path) ?? super.lstat(path);
  }

  override async writeFile(path: string, content: FileContent, options?: Encoding): Promise<void> {
    this.#mayWrite(path);
    await super.writeFile(path, content, options);
    this.#written(path);
  }

  override async appendFile(path: string, content: FileContent, options?: Encoding): Promise<void> {
    this.#mayWrite(path);
    await super.appendFile(path, content, options);
    this.#written(path);
  }

  override async mkdir(path: string, options?: MkdirOptions): Promise<void> {
    this.#mayWrite(path);
    await super.mkdir(path, options);
  }

  override async createExclusive(path: string, options: { mode: number; directory?: boolean }): Promise<void> {
    this.#mayWrite(path);
    await super.createExclusive(path, options);
    if (!options.directory) this.#written(path);
  }

  override async cp(from: string, to: string, options?: { recursive?: boolean }): Promise<void> {
    this.#mayWrite(to);
    if (!(await this.stat(from)).isDirectory) return this.writeFile(to, await this.readFileBuffer(from));
    if (!options?.recursive) throw new Error(`EISDIR: is a directory, cp '${from}'`);
    await super.mkdir(to, { recursive: true });
    for (const name of await this.readdir(from)) await this.cp(`${from}/${name}`, `${to}/${name}`, options);
  }

  override async rm(): Promise<void> {
    throw new AccessError('delete', this.name);
  }

  override async mv(from: string): Promise<void> {
    throw new AccessError('rename', this.name + from);
  }

  // The workspace has no links, so one would be lost with the sandbox.
  override async symlink(_: string, path: string): Promise<void> {
    throw new AccessError('write', this.name + path);
  }

  override async link(_: string, path: string): Promise<void> {
    throw new AccessError('write', this.name + path);
  }

  #mayWrite(path: string): void {
    if (!this.writable) throw new AccessError('write', this.name + path);
  }

  #written(path: string): void {
    this.#unread.delete(path);
    this.dirty.add(path);
  }

  #unreadStat(path: string): FsStat | undefined {
    const size = this.#unread.get(path);
    if (size === undefined) return undefined;
    return { isFile: true, isDirectory: false, isSymbolicLink: false, mode: 0o644, size, mtime: new Date(0) };
  }
}

/** Joins the mounts to what else the sandbox holds. `drain` answers what was written since it was last asked. */
export function mountedFilesystem(
  base: IFileSystem,
  mounts: SandboxSpec['mounts'],
  read: ReadFile,
): { fs: IFileSystem; drain: () => Promise<WrittenFile[]> } {
  if (mounts.length === 0) return { fs: base, drain: async () => [] };
  const mounted = mounts.map(({ name, writable, paths, sizes }) => {
    const fs = new MountedFs(name);
    for (const path of paths) fs.offer(`/${path}`, sizes?.get(path), () => read(`${mountPathOf(name)}/${path}`));
    if (writable) fs.allowWrites();
    return fs;
  });
  return {
    fs: new MountableFs({
      base,
      mounts: mounted.map((filesystem) => ({ mountPoint: mountPathOf(filesystem.name), filesystem })),
    }),
    async drain() {
      const written: WrittenFile[] = [];
      for (const fs of mounted) {
        const paths = [...fs.dirty];
        fs.dirty.clear();
        for (const path of paths) {
          written.push({ mount: fs.name, path: path.slice(1), bytes: await fs.readFileBuffer(path) });
        }
      }
      return written;
    },
  };
}
