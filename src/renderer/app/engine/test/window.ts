// A window beside a real engine: the shell's part is played here, everything else is as in the application.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Engine as WorkspaceEngine } from '@corvelane/core/engine/engine';
import { attachEngineRpc } from '@corvelane/core/handlers/window-port';
import type { CloudSyncStatus, EngineHandlers, EngineNotice, RpcPort } from '@corvelane/protocol';
import type { Bridge } from '@corvelane/shared/bridge';
import type { KeptText } from '@corvelane/shared/bridge/kept-texts';
import { expect, vi } from 'vitest';
import type { ToastAction } from '../../../ui/overlays/toast.ts';
import { activityRegistry } from '../activity-registry.ts';
import { createEngine } from '../engine.ts';

export const noServices: Partial<EngineHandlers> = {
  'agent.list': () => ({ personas: [], shadowed: [], duplicated: [] }),
  'run.list': () => ({ runs: [] }),
  'action.list': () => ({ pending: [], dispatched: [], questions: [] }),
  'action.waiting': () => ({ waiting: [] }),
  'plugins.list': () => ({ plugins: [] }),
  'themes.list': () => ({ themes: [] }),
};

export interface Toast {
  kind: string;
  message: string;
  action?: ToastAction;
}

/** What outlives a window: its folder, and the texts that the device keeps. */
export interface Ground {
  root: string;
  texts: Map<string, KeptText>;
  /** The device has no room for more texts. */
  isFull?: boolean;
}
export const newGround = (): Ground => ({ root: mkdtempSync(join(tmpdir(), 'window-')), texts: new Map() });

/** Opens a window on a folder of its own. `answers` stand in for services that the engine gets from others. */
export async function openWindow(answers: Partial<EngineHandlers> = {}, ground = newGround()) {
  const { root, texts } = ground;
  const page = new EventTarget();
  const toasts: Toast[] = [];
  const open: { port: MessagePort; detach: () => void }[] = [];
  let tellUnavailable: (notice: EngineNotice) => void = () => {};
  let workspace = await start();

  function start(): Promise<WorkspaceEngine> {
    return WorkspaceEngine.open(root, {
      userActor: { kind: 'user', id: 'ada', displayName: 'Ada' },
      renderDebounceMs: 20,
      checkpointIdleMs: 20,
    });
  }
  function requestEnginePort(): void {
    const { port1, port2 } = new MessageChannel();
    const engineSide: RpcPort = {
      postMessage: (message) => port1.postMessage(message),
      on: (_event, listener) => {
        port1.addEventListener('message', ({ data }) => listener(data));
        port1.start();
      },
    };
    open.push({ port: port1, detach: attachEngineRpc(workspace, engineSide, { ...noServices, ...answers }) });
    const data = { type: 'corvelane:engine-port' };
    page.dispatchEvent(Object.assign(new Event('message'), { data, ports: [port2], source: page }));
  }
  const bridge = {
    keptTexts: {
      list: async () => [...texts.values()],
      keep: async (text: KeptText) => !ground.isFull && texts.set(text.id, structuredClone(text)) && true,
      drop: async (_: string, id: string) => void texts.delete(id),
    },
    requestEnginePort,
    onEngineUnavailable: (handler: typeof tellUnavailable) => {
      tellUnavailable = handler;
      return () => {};
    },
    onConnectorConnectionChanged: () => () => {},
    connectorConnectionState: async () => ({}),
    pathForFile: (file: File) => (file as File & { path?: string }).path ?? '',
  } as unknown as Bridge;

  const show = (kind: string, message: string, action?: ToastAction): void =>
    void toasts.push({ kind, message, ...(action && { action }) });
  const activity = activityRegistry();
  const engine = createEngine({
    bridge,
    activity,
    page,
    firstPage: Promise.resolve(),
    toast: {
      show: (kind, message, action) => {
        show(kind, message, action);
        return { kind, message, action };
      },
      error: (message, action) => show('error', message, action),
      success: (message) => show('success', message),
      info: (message) => show('info', message),
    },
  });

  async function endEngine(): Promise<void> {
    for (const { port, detach } of open.splice(0)) {
      detach();
      port.close();
    }
    await workspace.shutdown();
  }

  return {
    engine,
    activity,
    toasts,
    page,
    firstPage: Promise.resolve(),
    ground,
    root,
    workspace: () => workspace,
    file: (path: string): string => join(root, 'Data', path),
    ports: (): number => open.length,
    tellUnavailable: (notice: EngineNotice): void => tellUnavailable(notice),
    /** The way to the engine is gone, which itself is well. */
    cutOff: (): void => {
      for (const { port, detach } of open.splice(0)) {
        detach();
        port.postMessage(null);
      }
    },
    /** The engine's process ends, and the shell says so. */
    loseEngine: async (): Promise<void> => {
      await endEngine();
      tellUnavailable({ code: 'engine-exited' });
    },
    bringEngineBack: async (): Promise<void> => {
      workspace = await start();
      await engine.connect();
    },
    /** The engine tells how the folder follows the cloud. */
    followCloud: async (status: CloudSyncStatus): Promise<void> => {
      await engine.settled();
      workspace.events.emit({ type: 'cloud.status', status });
      await vi.waitFor(() => expect(engine.cloudSyncStatus()).toEqual(status), 20_000);
    },
    /** As when somebody closes the window. Its folder stays. */
    leave: async (): Promise<void> => {
      page.dispatchEvent(new Event('pagehide'));
      await endEngine();
    },
    close: async (): Promise<void> => {
      await endEngine();
      rmSync(root, { recursive: true, force: true });
    },
  };
}
