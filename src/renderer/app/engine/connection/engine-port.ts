import type { RpcPort } from '@corvelane/protocol';
import type { WindowBridge } from '@corvelane/shared/bridge/window';

export interface EnginePort extends RpcPort {
  /** The far end is gone, and answers nothing any more. */
  onClosed: (hear: () => void) => void;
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
    // Whoever asked later gets a port of its own.
    event.stopImmediatePropagation();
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
  const on = (listener: (message: unknown) => void): void => {
    port.addEventListener('message', ({ data }) => listener(data));
    port.start();
  };
  return {
    postMessage: (message) => port.postMessage(message),
    on: (_event, listener) => on((message) => message === null || listener(message)),
    // The browser does not tell it, so the last message says it; and so does ours.
    onClosed: (hear) => on((message) => message === null && hear()),
    close: () => {
      port.postMessage(null);
      port.close();
    },
  };
}
