import { attachEngineRpc } from '@corvelane/core/handlers/window-port';
import type { Port } from '@corvelane/desktop/ports/child-side';
import type { RpcPort } from '@corvelane/protocol';
import { canvasChannels } from './canvas-channels.ts';
import type { ServedWorkspace } from '../workspace/start-services.ts';

/** Answers one window until its port closes. */
export function serveWindow(port: Port, { workspace: { engine, cloud }, handlers }: ServedWorkspace): void {
  const adapted = adaptPort(port);
  const canvases = canvasChannels(adapted, (path, receive) => cloud.openCanvasRoom(path, receive));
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
