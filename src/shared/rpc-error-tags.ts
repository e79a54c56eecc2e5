import { RpcError } from '@corvelane/protocol/ipc/rpc-error';

/** A report of a crash, as the client of the collecting service hands it over before it leaves. */
export interface CrashEvent {
  message?: string;
  tags?: Record<string, unknown>;
}

export interface CrashHint {
  /** The error behind the report. */
  originalException?: unknown;
}

/** Says which request of the engine failed, and how. */
export function tagRpcError<Event extends CrashEvent>(event: Event, { originalException: error }: CrashHint): Event {
  if (!(error instanceof RpcError)) return event;
  const tags = { ...event.tags, 'rpc.code': error.code, ...(error.method && { 'rpc.method': error.method }) };
  return { ...event, tags };
}
