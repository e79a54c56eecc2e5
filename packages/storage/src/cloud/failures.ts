import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { CloudRefused, SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { CommandErrorCode } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { SyncFailure } from '@corvelane/protocol/model/cloud/cloud-sync';
import { z } from '@corvelane/protocol/util/schema';

/** A command that the cloud refused, or whose bytes did not arrive as they were. */
export class CommandRefused extends Error {
  override readonly name = 'CommandRefused';
  readonly code: CommandErrorCode;
  constructor(code: CommandErrorCode) {
    super(`the command was refused: ${code}`);
    this.code = code;
  }
}

/** The storage did not take a part or did not give the bytes. */
export class TransferFailed extends Error {
  override readonly name = 'TransferFailed';
  readonly status: number;
  readonly answer: string;
  constructor(status: number, answer: string) {
    super(`the bucket answered ${status}`);
    this.status = status;
    this.answer = answer;
  }
}

/** The cloud no longer knows the position in its change feed; the device starts again from a fresh manifest. */
export class SnapshotRequired extends Error {
  override readonly name = 'SnapshotRequired';
  constructor() {
    super('the cloud asks this device to start over from a fresh manifest');
  }
}

/** A connection that stood broke off before the answer was whole. */
export function isCutOff(error: unknown): boolean {
  const code = error instanceof TypeError ? errorCode(error.cause) : undefined;
  return code === 'UND_ERR_SOCKET' || code === 'ECONNRESET' || code === 'EPIPE';
}

/** What was asked for may have been done all the same. */
export function isAnswerLost(error: unknown): boolean {
  const kind = cloudFailureKind(error);
  return kind === 'unreachable' || kind === 'server_error';
}

/** What a failure of anything that was asked of the cloud means to the person. */
export function cloudFailureKind(error: unknown): SyncFailure {
  if (error instanceof SessionRefused) return 'signed_out';
  // Without a cause it is a mistake of ours.
  if (error instanceof TypeError && error.cause !== undefined) return 'unreachable';
  if (error instanceof TransferFailed) return 'server_error';
  if (error instanceof CommandRefused) return 'refused';
  if (error instanceof CloudRefused) return refusalKind(error);
  return error instanceof z.ZodError ? 'incompatible' : 'app_error';
}

function refusalKind({ request, code, status }: CloudRefused): SyncFailure {
  if (request) return request === 'APP_UPDATE_REQUIRED' ? 'incompatible' : 'not_accepted';
  if (code) return 'refused';
  // An update would change nothing about a body that is too large, nor about too many requests.
  if (status === 413) return 'not_accepted';
  return status >= 500 || status === 429 ? 'server_error' : 'incompatible';
}
