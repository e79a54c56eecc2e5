/*
 * Builds the errors with which the engine turns requests down, each with a code that callers can
 * test instead of the message.
 */
import { FILE_NOT_FOUND, nameAt, RpcError, safeFileName, STALE_OVERWRITE, UNSAFE_FILE_NAME } from '@corvelane/protocol';
import { staleSentence } from '@corvelane/protocol/ipc/retry-stale';

export const fileNotFound = (path: string): RpcError =>
  new RpcError(`file not found: ${path}`, FILE_NOT_FOUND, { path });

export const staleOverwrite = (path: string): RpcError => new RpcError(staleSentence(path), STALE_OVERWRITE, { path });

/**
 * Throws unless the name already equals its safe form, which the message then suggests; it never
 * renames anything itself.
 */
export function assertNameIsSafe(path: string): void {
  const name = nameAt(path);
  let safe: string;
  try {
    safe = safeFileName(name);
  } catch (error) {
    throw new RpcError(error instanceof Error ? error.message : String(error), UNSAFE_FILE_NAME);
  }
  if (safe !== name) throw new RpcError(`unsafe file name: ${name} (use ${JSON.stringify(safe)})`, UNSAFE_FILE_NAME);
}
