/*
 * Turns an error into a plain object that can be posted between threads, and back into an error on
 * the other side. The class is chosen by the name sent, so one that the switch does not list
 * arrives as a plain Error, without its name or code.
 */
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { MARSHAL_ERROR_CODES, PluginStoppedError } from '@corvelane/protocol/model/plugins/plugin-errors';
import { MarshalError } from '../marshal.ts';
import { VmDeadlineError, VmGuestError, VmMemoryError, VmStackError } from '../vm/errors.ts';
import type { SentFailure } from './messages.ts';

export function sendable(error: unknown): SentFailure {
  // Code can throw values that are not errors; these travel as their string form.
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) };
  const failure: SentFailure = { name: error.name, message: error.message };
  const code = errorCode(error);
  if (code !== undefined) failure.code = code;
  if (error instanceof VmGuestError && error.guestStack !== undefined) failure.guestStack = error.guestStack;
  return failure;
}

export function received({ name, message, code, guestStack }: SentFailure): Error {
  switch (name) {
    case 'VmDeadlineError':
      return new VmDeadlineError(message);
    case 'VmMemoryError':
      return new VmMemoryError(message);
    case 'VmStackError':
      return new VmStackError(message);
    case 'VmGuestError':
      return new VmGuestError(message, guestStack);
    case 'MarshalError':
      // A missing or unknown code becomes `marshal-type`, so the rebuilt error has a listed one.
      return new MarshalError(MARSHAL_ERROR_CODES.find((known) => known === code) ?? 'marshal-type', message);
    case 'PluginStoppedError':
      return new PluginStoppedError(message, code as PluginStoppedError['code']);
    default:
      return new Error(message);
  }
}
