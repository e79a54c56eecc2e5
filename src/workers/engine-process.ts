import { onParentGone, parentMessages, type Port } from '@corvelane/desktop/ports/child-side';
import { engineFailedNotice } from '@corvelane/protocol/ipc/engine-notices';
import { Ending } from '@corvelane/shared/ending';
import type { InitMessage } from '@corvelane/shared/engine-messages';
import { writeTrouble } from '@corvelane/storage/write-trouble';
import { workspaceServices } from './services.ts';
import { createWorkerMonitoring, loadCrashReporter } from './shell/crash-reports.ts';
import { ShellMessages } from './shell/messages.ts';
import { hideInOutput } from './shell/output.ts';
import { Secrets } from './shell/secrets.ts';
import { serveWindow } from './windows/windows.ts';
import { startWorkspace } from './workspace/start-workspace.ts';
import type { ServedWorkspace } from './workspace/start-services.ts';
import type { Services } from './workspace/workspace.ts';

/** So long after the folder is open a window has its first page, mostly. The services would hold it up. */
const SERVICES_MS = 3000;

/** Serves one workspace, from the shell's first message until it is told to end or left alone. */
export function runEngineProcess(services: Services = workspaceServices): void {
  const ending = new Ending();
  const secrets = new Secrets();
  hideInOutput((text) => secrets.hide(text));
  const shell = new ShellMessages();
  const { promise: wanted, resolve: want } = Promise.withResolvers<void>();
  let ready: Promise<ServedWorkspace> | null = null;

  const start = (init: InitMessage): void => {
    if (ready) return;
    const roots = [init.personalRoot, init.workspacePath];
    const monitoring = createWorkerMonitoring(init.monitoring.sentry, roots, secrets, loadCrashReporter);
    shell.read('monitoring', ({ sentry }) => monitoring.setCrashReports(sentry));
    if (init.monitoring.available) {
      monitoring.start().catch((error: unknown) => {
        console.error('telemetry: crash reporting could not start in the engine', error);
      });
    }
    secrets.replace(init);
    ready = startWorkspace(init, { services, shell, secrets, ending, wanted });
    ready
      .then(({ handlers }) => {
        setTimeout(want, SERVICES_MS).unref();
        return handlers;
      })
      .catch(async (error: unknown) => {
        ready = null;
        if (ending.begun) return;
        console.error('the workspace could not be opened', error);
        // Somebody may have typed while the services started, and the shell ends this process as soon as it hears.
        await ending.run();
        const notice = engineFailedNotice(error);
        const sentence = notice.sentence ?? (await writeTrouble(init.workspacePath));
        shell.tell({ ...notice, ...(sentence && { sentence }) });
      });
  };

  const attach = async (port: Port): Promise<void> => {
    const served = await ready?.catch(() => null);
    if (served) serveWindow(port, served, want);
    else port.close();
  };

  const stop = async (code = 0): Promise<void> => {
    await ending.run();
    process.exit(code);
  };

  shell.read('init', start);
  shell.read('attach', (_, port) => void (port && attach(port)));
  shell.read('secrets', (next) => secrets.replace(next));
  shell.read('path', ({ path }) => void (process.env['PATH'] = path));
  shell.read('shutdown', () => void stop());
  parentMessages(shell.take);
  onParentGone(() => void stop());
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => void stop());
  process.on('unhandledRejection', (error) => console.error('something failed that nobody waited for', error));
  process.on('uncaughtException', (error) => {
    // Nobody knows what state this leaves, but what people typed is still there to be written.
    console.error('the engine failed and ends', error);
    void stop(1);
  });
}
