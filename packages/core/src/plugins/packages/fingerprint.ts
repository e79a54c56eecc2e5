// A person approves exactly the bytes of a package. The digest covers every file's path, size and content, so that no
// two packages that differ have the same one.
import { createHash, type Hash } from 'node:crypto';
import { open, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

export interface PackagedFile {
  /** Within the package, with "/" on every platform. */
  readonly path: string;
  /** Where it lies on this computer. */
  readonly place: string;
}

interface FramedFile extends PackagedFile {
  readonly frame: Buffer;
}

const CHUNK_BYTES = 65_536;
const END_OF_PATH = Buffer.of(0);

/** What a link leads to could change without a byte of the package, so there may be none. */
async function filesOf(folder: string, prefix = ''): Promise<PackagedFile[]> {
  const files: PackagedFile[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const file = { path: prefix + entry.name, place: join(folder, entry.name) };
    if (entry.isFile()) files.push(file);
    else if (entry.isDirectory()) files.push(...(await filesOf(file.place, `${file.path}/`)));
    else throw new Error(`cannot fingerprint ${file.path}: not a regular file or directory`);
  }
  return files;
}

/** The same order on every computer, whatever its folders list first. */
function framed(files: readonly PackagedFile[]): FramedFile[] {
  const frames = files.map((file) => ({ ...file, frame: Buffer.from(file.path.normalize('NFC')) }));
  frames.sort((a, b) => Buffer.compare(a.frame, b.frame));
  const twin = frames.find(({ frame }, at) => frames[at - 1]?.frame.equals(frame));
  if (twin) throw new Error(`cannot fingerprint ${twin.path}: another file has the same name in another spelling`);
  return frames;
}

export async function fingerprintFiles(files: readonly PackagedFile[]): Promise<string> {
  const hash = createHash('sha256');
  const buffer = Buffer.alloc(CHUNK_BYTES);
  for (const file of framed(files)) await addFile(hash, file, buffer);
  return hash.digest('hex');
}

export const fingerprintFolder = async (folder: string): Promise<string> => fingerprintFiles(await filesOf(folder));

async function addFile(hash: Hash, { path, place, frame }: FramedFile, buffer: Buffer): Promise<void> {
  const file = await open(place);
  try {
    const { size } = await file.stat();
    const length = Buffer.alloc(8);
    length.writeBigUInt64BE(BigInt(size));
    hash.update(frame).update(END_OF_PATH).update(length);
    let read = 0;
    for (;;) {
      // oxlint-disable-next-line no-await-in-loop -- one buffer serves for the whole file
      const { bytesRead } = await file.read(buffer, 0, CHUNK_BYTES, null);
      if (bytesRead === 0) break;
      hash.update(buffer.subarray(0, bytesRead));
      read += bytesRead;
    }
    if (read !== size) throw new Error(`cannot fingerprint ${path}: it changed while being read`);
  } finally {
    await file.close();
  }
}

/** Changes with every file's size and time, and costs no look into the files. */
async function signatureOf(folder: string): Promise<string> {
  const hash = createHash('sha256');
  for (const { frame, place } of framed(await filesOf(folder))) {
    const { size, mtimeMs } = await stat(place);
    hash.update(frame).update(END_OF_PATH).update(`${size}:${mtimeMs}`).update(END_OF_PATH);
  }
  return hash.digest('hex');
}

/** Spares the listing of packages from reading them all again. Nothing that lets a plugin run may rely on it. */
export class FingerprintCache {
  readonly #known = new Map<string, { signature: string; fingerprint: string }>();

  async of(name: string, folder: string): Promise<string> {
    const signature = await signatureOf(folder);
    const known = this.#known.get(name);
    if (known?.signature === signature) return known.fingerprint;
    const fingerprint = await fingerprintFolder(folder);
    this.#known.set(name, { signature, fingerprint });
    return fingerprint;
  }

  /** For a package that goes: the next of its name may have the same sizes and times. */
  forget(name: string): void {
    this.#known.delete(name);
  }
}
