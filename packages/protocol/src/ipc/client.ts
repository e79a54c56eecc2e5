import { isRpcResponse, operationsOf, type Client, type Contract, type RpcPort } from './rpc.ts';
import { RpcError, type RefusalCode } from './rpc-error.ts';

interface OpenRequest {
  method: string;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

const openRequestsOf = new WeakMap<object, Map<number, OpenRequest>>();

/** Calls methods over a port. A call waits until it is answered, or until somebody fails the open requests. */
export function rpcClientOf<C extends Contract>(contract: C | null, port: RpcPort): Client<C> {
  const open = new Map<number, OpenRequest>();
  let nextId = 1;
  port.on('message', (message) => {
    if (!isRpcResponse(message)) return;
    const request = open.get(message.id);
    if (!request) return;
    open.delete(message.id);
    if (message.ok) return request.resolve(message.result);
    const error: Partial<typeof message.error> = message.error;
    request.reject(new RpcError(error.message ?? 'unknown', error.code as RefusalCode, error.data, request.method));
  });
  const client = operationsOf(
    contract,
    (method) => (params, signal) =>
      new Promise((resolve, reject) => {
        signal?.throwIfAborted();
        const id = nextId++;
        open.set(id, { method, resolve, reject });
        port.postMessage({ rpc: 'req', id, method, params });
        signal?.addEventListener('abort', () => {
          if (!open.delete(id)) return;
          port.postMessage({ rpc: 'cancel', id });
          reject(signal.reason);
        });
      }),
  );
  openRequestsOf.set(client, open);
  return client;
}

/** Fails what a port's client still waits for. Other clients have nothing open. */
export function failPendingRequests(client: object, error: Error): void {
  const open = openRequestsOf.get(client);
  if (!open) return;
  const requests = [...open.values()];
  open.clear();
  for (const { reject } of requests) reject(error);
}

/** Answers for an engine that is not there. */
export const unavailableClient = <C extends Contract>(contract: C | null, error: Error): Client<C> =>
  operationsOf(contract, () => () => Promise.reject(error));
