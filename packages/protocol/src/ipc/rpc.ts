// The shapes of a call between a window and the engine, and the types that follow from a contract.
import { isObject } from '../util/objects.ts';
import type { z } from '../util/schema.ts';

// The bare type of a schema. Comparing 207 methods with the one that has all of zod's operations is slow to check.
type Schema = z.core.$ZodType;

export interface Method<Params extends Schema = Schema, Result extends Schema = Schema> {
  readonly params: Params;
  /** Declares the answer's shape. Nobody checks answers: the handler must produce this shape. */
  readonly result: Result;
}

export const method = <Params extends Schema, Result extends Schema>(
  params: Params,
  result: Result,
): Method<Params, Result> => ({ params, result });

/** Methods by name, such as "page.write". */
export type Contract = Readonly<Record<string, Method>>;

/** What a caller may pass: defaults can be left out. */
export type ParamsOf<C extends Contract, M extends keyof C> = z.input<C[M]['params']>;
export type ResultOf<C extends Contract, M extends keyof C> = z.output<C[M]['result']>;

/** A caller that no longer wants an answer aborts its signal. */
export type Client<C extends Contract> = {
  readonly [M in keyof C]: (params: ParamsOf<C, M>, signal?: AbortSignal) => Promise<ResultOf<C, M>>;
};

/**
 * Handlers get parameters as the schema reads them: defaults filled in, unknown keys gone. Those whose work takes long
 * look at the signal, which says that nobody waits for it any more.
 */
export type Handlers<C extends Contract> = {
  readonly [M in keyof C]: (
    params: z.output<C[M]['params']>,
    signal?: AbortSignal,
  ) => ResultOf<C, M> | Promise<ResultOf<C, M>>;
};

/**
 * One end of a two-way channel that copies values and keeps their order. What is posted before the far end listens is
 * held for it; what is posted after the far end has gone is dropped.
 */
export interface RpcPort {
  postMessage(message: unknown): void;
  on(event: 'message', listener: (message: unknown) => void): unknown;
  off?(event: 'message', listener: (message: unknown) => void): unknown;
}

export interface RpcRequest {
  rpc: 'req';
  id: number;
  method: string;
  params: unknown;
}

/** The caller gives up a request, and takes no answer to it. */
interface RpcCancel {
  rpc: 'cancel';
  id: number;
}

export type RpcOutcome =
  | { ok: true; result: unknown }
  | { ok: false; error: { message: string; code: string; data?: unknown } };

type RpcResponse = { rpc: 'res'; id: number } & RpcOutcome;

export const isRpcRequest = (message: unknown): message is RpcRequest => isObject(message) && message.rpc === 'req';
export const isRpcCancel = (message: unknown): message is RpcCancel => isObject(message) && message.rpc === 'cancel';
export const isRpcResponse = (message: unknown): message is RpcResponse => isObject(message) && message.rpc === 'res';

/**
 * An object with one operation for each method of the contract. Null stands for a contract that is not loaded, because
 * only its types are needed: then any method's name has an operation.
 */
export const operationsOf = <C extends Contract>(
  contract: C | null,
  operation: (name: string) => (params: unknown, signal?: AbortSignal) => Promise<unknown>,
): Client<C> =>
  (contract
    ? Object.fromEntries(Object.keys(contract).map((name) => [name, operation(name)]))
    : new Proxy({}, { get: (_, name) => (isMethodName(name) ? operation(name) : undefined) })) as Client<C>;

/** Others are asked for by the language itself, as "then" is when the object is awaited. */
const isMethodName = (name: string | symbol): name is string => typeof name === 'string' && name.includes('.');
