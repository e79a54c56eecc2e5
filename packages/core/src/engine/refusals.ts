import { FILE_NOT_FOUND, RpcError, STALE_OVERWRITE } from '@corvelane/protocol';

export const fileNotFound = (path: string): RpcError =>
  new RpcError(`file not found: ${path}`, FILE_NOT_FOUND, { path });

export const staleOverwrite = (path: string): RpcError =>
  new RpcError(`The file changed since you read it. Read ${path} again, then retry.`, STALE_OVERWRITE, { path });
