import { backslashSentence } from '../model/paths/path-records.ts';
import { isObject, textField } from '../util/objects.ts';
import { issueSentence } from '../util/problem.ts';
import { ownEntry, z } from '../util/schema.ts';
import { reasonInWords, systemReason } from '../util/system-reason.ts';
import {
  isRpcCancel,
  isRpcRequest,
  operationsOf,
  type Client,
  type Contract,
  type Handlers,
  type Method,
  type RpcOutcome,
  type RpcPort,
  type RpcRequest,
} from './rpc.ts';
import { INTERNAL_ERROR, INVALID_PARAMS, NOT_AVAILABLE, UNKNOWN_METHOD, UNSAFE_FILE_NAME } from './refusal-codes.ts';
import { errorCode, RpcError } from './rpc-error.ts';

type Handler = (params: unknown, signal?: AbortSignal) => unknown;

/** Parameters as the method reads them; refuses those that it does not accept. */
export function parseParams<Params extends z.core.$ZodType>(entry: Method<Params>, params: unknown): z.output<Params> {
  const checked = z.safeParse(entry.params, params, { reportInput: true });
  if (checked.success) return checked.data;
  const [issue] = checked.error.issues;
  const place = issue?.code === 'custom' && issue.params?.['isPlace'] ? String(issue.input) : '';
  if (place.includes('\\')) throw new RpcError(backslashSentence(place), UNSAFE_FILE_NAME);
  throw new RpcError(issueSentence(issue), INVALID_PARAMS);
}

/** Answers the requests that arrive on a port, each as soon as its handler is done; returns the way to stop. */
export function serveRpc<C extends Contract>(contract: C, handlers: Partial<Handlers<C>>, port: RpcPort): () => void {
  const open = new Map<number, AbortController>();
  const answer = async (request: RpcRequest): Promise<void> => {
    const { id } = request;
    const givenUp = new AbortController();
    open.set(id, givenUp);
    const post = (outcome: RpcOutcome): void => port.postMessage({ rpc: 'res', id, ...outcome });
    try {
      post({ ok: true, result: await handle(contract, handlers, request, givenUp.signal) });
    } catch (failure) {
      if (!givenUp.signal.aborted) postFailure(post, failure);
    } finally {
      open.delete(id);
    }
  };
  const listener = (message: unknown) => {
    if (isRpcRequest(message)) void answer(message);
    else if (isRpcCancel(message)) open.get(message.id)?.abort();
  };
  port.on('message', listener);
  return () => void port.off?.('message', listener);
}

function handle(contract: Contract, handlers: object, request: RpcRequest, signal: AbortSignal): unknown {
  const entry = ownEntry(contract, request.method);
  if (!entry) throw new RpcError(`unknown method: ${request.method}`, UNKNOWN_METHOD);
  return handlerOf(handlers, request.method)(parseParams(entry, request.params), signal);
}

function postFailure(post: (outcome: RpcOutcome) => void, failure: unknown): void {
  const reason = systemReason(failure);
  // Its own words are a code and places on this computer, which help whoever reads the log.
  if (reason) console.warn('a request failed', failure);
  const message = reason ? reasonInWords(failure) : textField(failure, 'message') || 'internal error';
  const error = { message, code: errorCode(failure) ?? INTERNAL_ERROR };
  const data = isObject(failure) ? failure.data : undefined;
  if (data === undefined) return post({ ok: false, error });
  try {
    post({ ok: false, error: { ...error, data } });
  } catch {
    // Some libraries hang things on their errors that no port can copy; the caller still gets the sentence.
    post({ ok: false, error });
  }
}

/**
 * Calls the same handlers from inside the engine, with the same checks of parameters as a window gets. Each is looked up
 * when it is called, so a service that joins later answers as well.
 */
export const clientOf = <C extends Contract>(contract: C, handlers: Partial<Handlers<C>>): Client<C> =>
  operationsOf(
    contract,
    (name) => async (params, signal) => handlerOf(handlers, name)(parseParams(contract[name]!, params), signal),
  );

/** A method that nobody answers needs a service that is not there. */
export function handlerOf(handlers: object, name: string): Handler {
  const handler = ownEntry(handlers as Record<string, Handler>, name);
  if (typeof handler === 'function') return handler;
  throw new RpcError('This is not available in this workspace.', NOT_AVAILABLE, { method: name });
}
