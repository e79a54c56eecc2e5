import { CvlError, isPluginApiErrorCode } from '@corvelane/protocol/model/plugins/plugin-errors';
import { errorCode, REQUEST_FAILED_SENTENCE } from '@corvelane/protocol/ipc/rpc-error';
import type { Json } from './marshal.ts';

/**
 * What plugin code can ask for. Its arguments are copies that came through the wall. `stopped` is aborted with the
 * plugin: what has begun goes on, but nothing more should begin.
 */
export type HostFunction = (args: Json[], stopped: AbortSignal) => Promise<unknown>;
export type HostFunctions = Readonly<Record<string, HostFunction>>;

/** Answered on the spot, for plugin code that cannot wait. */
export type SyncHostFunctions = Readonly<Record<string, (args: Json[]) => unknown>>;

/** As much of a failure as a plugin may learn. */
export function publishedFailure(error: unknown): CvlError {
  const code = errorCode(error);
  return error instanceof Error && isPluginApiErrorCode(code)
    ? new CvlError(error.message, code)
    : new CvlError(REQUEST_FAILED_SENTENCE, 'plugin-error');
}
