// Downloads one build of a program and puts it in its place, or leaves everything as it was.
import { createHash } from 'node:crypto';
import { chmod, mkdir, mkdtemp, open, readdir, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { errorCode, RpcError, type RefusalCode } from '@corvelane/protocol';
import { DOWNLOAD_FAILED, DOWNLOAD_MISMATCH, UNPACK_FAILED } from '@corvelane/protocol/ipc/refusal-codes';
import type {
  ExternalAgentId,
  ExternalBinary,
  ExternalInstalled,
} from '@corvelane/protocol/model/agents/external-agents';
import { diskTroubleInWords } from '@corvelane/storage';
import { unpackProgram } from './unpack.ts';
import { releaseVersion } from './versions.ts';

/** What a registry says of an archive's size is not always exact. */
const SIZE_SLACK = 1.05;
/**
 * Counted anew from each chunk, so it limits silence and not the length of the whole download.
 */
const STALLED_AFTER_MS = 60_000;
/** Beside the versions in a program's folder. */
const NOT_VERSIONS: ReadonlySet<string> = new Set(['home', 'scratch']);

export interface DownloadProgress {
  readonly receivedBytes: number;
  /**
   * The content-length if the server sends one, else the size noted in the build, which may be
   * inexact; the last report need not equal it then.
   */
  readonly totalBytes: number;
}

export interface InstallRequest {
  readonly agentId: ExternalAgentId;
  readonly build: ExternalBinary;
  /** The folder of all programs. */
  readonly root: string;
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: DownloadProgress) => void;
  /** How long a download may bring nothing. */
  readonly stalledAfterMs?: number;
}

/**
 * The archive is downloaded and verified in a staging folder of its own, and only then does
 * place() touch the programs folder. A failure in either step leaves through orRefused with the
 * sentence for that step.
 */
export async function installFromRegistry(request: InstallRequest): Promise<ExternalInstalled> {
  const { build, agentId, root, signal } = request;
  const named = `${build.package}@${build.version}`;
  const staging = await mkdtemp(join(tmpdir(), 'cvl-external-'));
  try {
    const archive = join(staging, 'package.tgz');
    await orRefused(download(request, archive), DOWNLOAD_FAILED, `Could not download ${named}.`);
    const target = join(root, agentId, build.version);
    const path = await orRefused(place(build, archive, target, signal), UNPACK_FAILED, `Could not unpack ${named}.`);
    // A build that does not name its program version gets the three numbers of its package
    // version, such as 1.2.0 for 1.2.0-linux-x64; if there are none, the field is left out.
    const programVersion = build.programVersion ?? releaseVersion(build.version);
    return { version: build.version, ...(programVersion && { programVersion }), path, source: 'downloaded' };
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

/** The person reads the sentence, and the log its cause. */
async function orRefused<T>(work: Promise<T>, code: RefusalCode, sentence: string): Promise<T> {
  try {
    return await work;
  } catch (cause) {
    // Already worded for the person: a digest mismatch must keep its own code and not turn into a
    // general download failure.
    if (cause instanceof RpcError) throw cause;
    const trouble = diskTroubleInWords(cause);
    // Disk trouble keeps the system's code, such as ENOSPC, in place of the step's refusal code.
    if (trouble) throw Object.assign(new Error(trouble, { cause }), { code: errorCode(cause) });
    throw Object.assign(new RpcError(sentence, code), { cause });
  }
}

async function download(
  { build, signal, onProgress, stalledAfterMs = STALLED_AFTER_MS }: InstallRequest,
  file: string,
): Promise<void> {
  const { package: name, version, tarball, sha512, unpackedBytes, tarballBytes = unpackedBytes } = build;
  const stalled = new AbortController();
  const patience = setTimeout(() => stalled.abort(new Error(`${tarball} brought nothing any more`)), stalledAfterMs);
  const target = await open(file, 'wx');
  try {
    // Asks for the bytes without content encoding, since the size limit and the digest below apply
    // to the archive as published.
    const response = await fetch(tarball, {
      headers: { 'user-agent': 'corvelane', 'accept-encoding': 'identity' },
      signal: AbortSignal.any([stalled.signal, ...(signal ? [signal] : [])]),
    });
    if (!response.ok || !response.body) {
      await response.body?.cancel();
      throw new RpcError(`Could not download ${name}@${version} (HTTP ${response.status}).`, DOWNLOAD_FAILED);
    }
    // A missing header gives 0 and an unreadable one NaN; both fall back to the build's size.
    const totalBytes = Number(response.headers.get('content-length')) || tarballBytes;
    const digest = createHash('sha512');
    let receivedBytes = 0;
    for await (const bytes of response.body) {
      patience.refresh();
      receivedBytes += bytes.length;
      // Checked before the chunk is written. With tarballBytes of 1000 the limit is 1050: a total
      // of 1050 passes, 1051 is refused.
      if (receivedBytes > Math.ceil(tarballBytes * SIZE_SLACK)) {
        throw new RpcError(`${name} is larger than its pin allows.`, DOWNLOAD_FAILED);
      }
      digest.update(bytes);
      onProgress?.({ receivedBytes, totalBytes });
      // On an open handle this writes from the current position, so the chunks follow one another.
      await target.writeFile(bytes);
    }
    if (`sha512-${digest.digest('base64')}` !== sha512) {
      throw new RpcError(`The download of ${name} did not match what Corvelane expected.`, DOWNLOAD_MISMATCH);
    }
  } finally {
    clearTimeout(patience);
    await target.close();
  }
}

/** Answers where the program is now. Nothing has that name before it is whole. */
async function place(build: ExternalBinary, archive: string, target: string, signal?: AbortSignal): Promise<string> {
  const unpacking = `${target}.unpacking`;
  try {
    // Leftovers of a broken installation would otherwise mix with the new files.
    await rm(unpacking, { recursive: true, force: true });
    await mkdir(unpacking, { recursive: true });
    const executable = await unpackProgram(archive, unpacking, build);
    await chmod(join(unpacking, executable), 0o755);
    // The last moment at which cancelling still leaves the earlier build in place.
    signal?.throwIfAborted();
    // A folder with content cannot be renamed over, so the old one goes first. Both names share a
    // parent folder, which keeps the rename within one file system.
    await rm(target, { recursive: true, force: true });
    await rename(unpacking, target);
    return join(target, executable);
  } catch (error) {
    // Trouble while tidying up is swallowed, so that the caller learns the first error.
    await rm(unpacking, { recursive: true, force: true }).catch(() => undefined);
    throw error;
  }
}

/** Removes the builds of a program that another one has taken the place of, and what broken installations left. */
export async function pruneOlderVersions(root: string, agentId: ExternalAgentId, keep: string): Promise<void> {
  const folder = join(root, agentId);
  const entries = await readdir(folder).catch(() => []);
  // An .unpacking folder counts as old, even that of the kept version, so this must not run while
  // the same program is being installed.
  const old = entries.filter((name) => name !== keep && !NOT_VERSIONS.has(name));
  await Promise.all(old.map((name) => rm(join(folder, name), { recursive: true, force: true })));
}
