import { attachEngineRpc } from '@corvelane/core/handlers/window-port';
import type { Port } from '@corvelane/desktop/ports/child-side';
import type { EngineHandlers, RpcPort } from '@corvelane/protocol';
import { canvasChannels } from './canvas-channels.ts';
import type { Workspace } from './workspace.ts';

/** Answers one window until its port closes. */
export function serveWindow(port: Port, { engine, sync }: Workspace, handlers: Partial<EngineHandlers>): void {
  const adapted = adaptPort(port);
  const canvases = canvasChannels(adapted, (path, receive) => sync.canvasChannel(path, receive));
  const detach = attachEngineRpc(engine, adapted, { ...handlers, ...canvases.handlers });
  port.onClosed(() => {
    detach();
    canvases.dispose();
  });
}

/** What waits in the port comes once the first listener is there, in the turn after it. */
function adaptPort(port: Port): RpcPort {
  const stops = new Map<(message: unknown) => void, () => void>();
  return {
    postMessage: (message) => port.post(message),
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
