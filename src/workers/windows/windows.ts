import { engineHandlers } from '@corvelane/core/handlers/engine-handlers';
import { attachEngineRpc } from '@corvelane/core/handlers/window-port';
import type { Port } from '@corvelane/desktop/ports/child-side';
import type { EngineHandlers } from '@corvelane/protocol';
import { engineContract } from '@corvelane/protocol/ipc/contract/engine';
import { handlerOf } from '@corvelane/protocol/ipc/server';
import { canvasChannels } from './canvas-channels.ts';
import type { ServedWorkspace } from '../workspace/start-services.ts';
import { rpcPortOver } from './window-rpc.ts';

/** What a window needs for its first page. The folder answers it alone; all else waits for the services. */
export const ANSWERED_AT_ONCE = [
  'workspace.open',
  'workspace.tree',
  'agent.list',
  'settings.get',
  'checkpoint.list',
  'page.unread',
  'doc.open',
  'doc.close',
] as const satisfies (keyof EngineHandlers)[];

/** Answers one window until its port closes. `want` hears of every question that only the services can answer. */
export function serveWindow(port: Port, { workspace, handlers: ofServices }: ServedWorkspace, want: () => void): void {
  const adapted = rpcPortOver(port);
  const canvases = canvasChannels(adapted, (path, receive) => workspace.cloud.openCanvasRoom(path, receive));
  // Some answers belong to one window, as that it cancels its own import.
  const own = { ...engineHandlers(workspace.engine), ...canvases.handlers };
  const answerLater = async (name: string, params: unknown, signal?: AbortSignal): Promise<unknown> => {
    want();
    const started = await ofServices;
    return handlerOf(name in started ? started : own, name)(params, signal);
  };
  const atOnce: ReadonlySet<string> = new Set(ANSWERED_AT_ONCE);
  const later = Object.keys(engineContract).filter((name) => !atOnce.has(name));
  const handlers = {
    ...Object.fromEntries(later.map((name) => [name, answerLater.bind(null, name)])),
    // The client answers it before the services have started, too.
    'agent.list': workspace.client['agent.list'],
  };
  const detach = attachEngineRpc(workspace.engine, adapted, handlers);
  port.onClosed(() => {
    detach();
    canvases.dispose();
  });
}
