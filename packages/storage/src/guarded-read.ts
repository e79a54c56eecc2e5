/*
 * Reads whole files and sets unusable ones aside, treating a missing file as an ordinary outcome
 * and other failures as errors that carry a code, the path and the cause. The promise and the
 * synchronous forms hand their failures to the same helper, so both judge an error alike. A caller
 * reads first, decides whether the bytes are usable, and quarantines the file if they are not.
 */
import { readFileSync, renameSync } from 'node:fs';
import { readFile, rename } from 'node:fs/promises';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { reasonOf } from './reason-of.ts';

const QUARANTINE_SUFFIX = '.bad';

class UnreadableFileError extends Error {
  override readonly name = 'UnreadableFileError';
  readonly code = 'unreadable_file';
  readonly filePath: string;
  constructor(filePath: string, cause: unknown) {
    super(`could not read ${filePath}: ${reasonOf(cause)}`, { cause });
    this.filePath = filePath;
  }
}

class QuarantineFailedError extends Error {
  override readonly name = 'QuarantineFailedError';
  readonly code = 'quarantine_failed';
  readonly filePath: string;
  constructor(filePath: string, cause: unknown) {
    super(`could not set ${filePath} aside: ${reasonOf(cause)}`, { cause });
    this.filePath = filePath;
  }
}

/** A file's bytes, or null when there is none. */
export async function readFileIfPresent(path: string): Promise<Buffer | null> {
  return readFile(path).catch((error: unknown) => absent(path, error));
}

export function readFileIfPresentSync(path: string): Buffer | null {
  try {
    return readFileSync(path);
  } catch (error) {
    return absent(path, error);
  }
}

/**
 * Either returns null or throws, so the readers can return its result directly. A refused
 * permission, for example, must not look like a missing file, or a caller would start afresh over
 * data that still exists.
 */
function absent(path: string, error: unknown): null {
  if (errorCode(error) === 'ENOENT') return null;
  throw new UnreadableFileError(path, error);
}

/** Sets an unusable file aside beside its place. A file already gone needs no setting aside. */
export async function quarantineFile(path: string): Promise<void> {
  await rename(path, path + QUARANTINE_SUFFIX).catch((error: unknown) => moved(path, error));
}

export function quarantineFileSync(path: string): void {
  try {
    // The suffix is fixed, so a second quarantine of the same path replaces the earlier `.bad`
    // file.
    renameSync(path, path + QUARANTINE_SUFFIX);
  } catch (error) {
    moved(path, error);
  }
}

function moved(path: string, error: unknown): void {
  if (errorCode(error) !== 'ENOENT') throw new QuarantineFailedError(path, error);
}
