import { createReadStream, createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createBrotliDecompress } from 'node:zlib';
import type { ExternalBinary } from '@corvelane/protocol/model/agents/external-agents';

const WANTED: ReadonlySet<string> = new Set(['File', 'OldFile', 'ContiguousFile', 'Directory']);

/** Answers where in the folder the program is. Links are left out, so nothing can lead out of it. */
export async function unpackProgram(
  archive: string,
  folder: string,
  { executable, brotli }: Pick<ExternalBinary, 'executable' | 'brotli'>,
): Promise<string> {
  const { extract } = await import('tar');
  // Without this a full disk would only be a warning, and half a program taken for a whole one.
  let failure: unknown;
  await extract({
    file: archive,
    cwd: folder,
    preserveOwner: false,
    filter: (_, entry) => 'type' in entry && WANTED.has(entry.type),
    onwarn(code, message, data) {
      if (code !== 'TAR_ENTRY_INFO') failure ??= data instanceof Error ? data : new Error(String(message));
    },
  });
  if (failure) throw failure;
  if (!brotli) return executable;
  const unpacked = executable.replace(/\.br$/, '');
  const compressed = join(folder, executable);
  await pipeline(createReadStream(compressed), createBrotliDecompress(), createWriteStream(join(folder, unpacked)));
  await rm(compressed);
  return unpacked;
}
