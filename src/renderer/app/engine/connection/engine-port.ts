import type { RpcPort } from '@corvelane/protocol';
import type { WindowBridge } from '@corvelane/shared/bridge/window';

export interface EnginePort extends RpcPort {
  close: () => void;
}

export interface PortRequest {
  readonly port: Promise<EnginePort>;
  /** Stops waiting. */
  fail: (reason: Error) => void;
}

/** Asks the shell for a port to the engine, which arrives as a message of the page's own window. */
export function requestPort(bridge: Pick<WindowBridge, 'requestEnginePort'>, page: EventTarget): PortRequest {
  const { promise, resolve, reject } = Promise.withResolvers<EnginePort>();
  const listen = (event: Event): void => {
    const { data, ports, source } = event as MessageEvent<{ type?: unknown } | null>;
    // Frames can send messages too, and none of them may pass itself off as the engine.
    if (source !== page || data?.type !== 'corvelane:engine-port' || !ports[0]) return;
    page.removeEventListener('message', listen);
    resolve(adapted(ports[0]));
  };
  page.addEventListener('message', listen);
  bridge.requestEnginePort();
  return {
    port: promise,
    fail: (reason) => {
      page.removeEventListener('message', listen);
      reject(reason);
    },
  };
}

function adapted(port: MessagePort): EnginePort {
  return {
    postMessage: (message) => port.postMessage(message),
    on: (_event, listener) => {
      port.addEventListener('message', ({ data }) => listener(data));
      port.start();
    },
    close: () => {
      // The far end is not told that a port was closed, so the last message says it.
      port.postMessage(null);
      port.close();
    },
  };
}
