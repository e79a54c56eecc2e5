import { FILE_NOT_FOUND, nameAt, RpcError, safeFileName, STALE_OVERWRITE, UNSAFE_FILE_NAME } from '@corvelane/protocol';

export const fileNotFound = (path: string): RpcError =>
  new RpcError(`file not found: ${path}`, FILE_NOT_FOUND, { path });

export const staleOverwrite = (path: string): RpcError =>
  new RpcError(`The file changed since you read it. Read ${path} again, then retry.`, STALE_OVERWRITE, { path });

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
