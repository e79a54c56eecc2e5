import { onParentGone, parentMessages, tellParent, type Port } from '@corvelane/desktop/ports/child-side';
import { engineFailedNotice } from '@corvelane/protocol/ipc/engine-notices';
import { Ending } from '@corvelane/shared/ending';
import type { InitMessage } from '@corvelane/shared/engine-messages';
import { createWorkerMonitoring, type WorkerMonitoring } from './crash-reports.ts';
import { ownFamilies } from './families.ts';
import { readMainMessage } from './messages.ts';
import { openWorkspace } from './open-workspace.ts';
import { hideInOutput } from './output.ts';
import { ownServices } from './own-services.ts';
import { Secrets } from './secrets.ts';
import type { Services } from './services.ts';
import { serveWindow } from './windows.ts';
import type { HandlerFamily, Workspace } from './workspace.ts';

/** Serves one workspace, from the shell's first message until it is told to end or left alone. */
export function runEngineProcess(
  services: Services = ownServices,
  families: readonly HandlerFamily[] = ownFamilies,
): void {
  const ending = new Ending();
  const secrets = new Secrets();
  hideInOutput((text) => secrets.hide(text));
  const plugins = services.createPlugins({ secrets, tellShell: tellParent });
  let monitoring: WorkerMonitoring | null = null;
  let ready: Promise<Workspace> | null = null;

  const start = (init: InitMessage): void => {
    if (ready) return;
    const roots = [init.personalRoot, init.workspacePath];
    monitoring = createWorkerMonitoring(init.monitoring.sentry, roots, secrets, services.loadCrashReporter);
    if (init.monitoring.available) {
      monitoring.start().catch((error: unknown) => {
        console.error('telemetry: crash reporting could not start in the engine', error);
      });
    }
    secrets.replace(init);
    ready = openWorkspace(init, { services, families, secrets, plugins, ending });
    ready.catch((error: unknown) => {
      ready = null;
      if (ending.begun) return;
      console.error('the workspace could not be opened', error);
      tellParent(engineFailedNotice(error));
    });
  };

  const attach = async (port: Port): Promise<void> => {
    try {
      const workspace = await ready?.catch(() => null);
      if (workspace) serveWindow(port, workspace, await workspace.handlers());
      else port.close();
    } catch (error) {
      console.error('the window could not be attached', error);
      port.close();
    }
  };

  const stop = async (code = 0): Promise<void> => {
    await ending.run();
    process.exit(code);
  };

  parentMessages(
    readMainMessage({
      init: start,
      attach: (_, port) => void (port && attach(port)),
      secrets: (next) => secrets.replace(next),
      pluginGrants: ({ grants, disabled, seq }) => plugins.applyGrants(grants, disabled, seq),
      pluginWatches: ({ watches }) => plugins.applyWatches(watches),
      pluginWatchSyncFailed: ({ pluginId }) => plugins.noteWatchSyncFailed(pluginId),
      path: ({ path }) => void (process.env['PATH'] = path),
      monitoring: ({ sentry }) => monitoring?.setCrashReports(sentry),
      shutdown: () => void stop(),
    }),
  );
  onParentGone(() => void stop());
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => void stop());
  process.on('unhandledRejection', (error) => console.error('something failed that nobody waited for', error));
  process.on('uncaughtException', (error) => {
    // Nobody knows what state this leaves, but what people typed is still there to be written.
    console.error('the engine failed and ends', error);
    void stop(1);
  });
}
