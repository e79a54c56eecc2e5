import { attachEngineRpc } from '@corvelane/core/handlers/window-port';
import type { Port } from '@corvelane/desktop/ports/child-side';
import { canvasChannels } from './canvas-channels.ts';
import type { ServedWorkspace } from '../workspace/start-services.ts';
import { rpcPortOver } from './window-rpc.ts';

/** Answers one window until its port closes. */
export function serveWindow(port: Port, { workspace: { engine, cloud }, handlers }: ServedWorkspace): void {
  const adapted = rpcPortOver(port);
  const canvases = canvasChannels(adapted, (path, receive) => cloud.openCanvasRoom(path, receive));
  const detach = attachEngineRpc(engine, adapted, { ...handlers, ...canvases.handlers });
  port.onClosed(() => {
    detach();
    canvases.dispose();
  });
}
