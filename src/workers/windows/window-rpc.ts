import type { Port } from '@corvelane/desktop/ports/child-side';
import type { RpcPort } from '@corvelane/protocol';
import { isLongAnswer } from '@corvelane/protocol/util/long-answer';
import { turns } from '@corvelane/storage';

/** What waits in the port comes once the first listener is there, in the turn after it. */
export function rpcPortOver(port: Port): RpcPort {
  const stops = new Map<(message: unknown) => void, () => void>();
  return {
    postMessage(message) {
      if (!isLongAnswer(message)) return port.post(message);
      port.postInTurns(message, turns()).catch((error: unknown) => console.error('an answer was not sent', error));
    },
    on(_, listener) {
      stops.set(listener, port.listen(listener));
      port.begin();
    },
    off(_, listener) {
      stops.get(listener)?.();
      stops.delete(listener);
    },
  };
}
