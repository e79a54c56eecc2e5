/*
 * Connects the stored consent with the reporting of the shell and the engine. The choice read at
 * startup and each one set over the wire take the same path: the monitoring applies it, its answer
 * updates a shared flag, and the engine is told that flag.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { appVersion, isPackaged } from '../start/identity.ts';
import { ConsentFile, type TelemetryConsent } from './consent.ts';
import { ShellMonitoring } from './monitoring.ts';

/** What the application reports of itself: nothing, unless the build names a service and the person agrees. */
export function telemetryPart({ userData, personalRoot, workspace, engine, ending }: Shell): ShellPart {
  const consent = new ConsentFile(join(userData, 'telemetry.json'));
  const monitoring = new ShellMonitoring({
    isPackaged,
    version: appVersion,
    places: () => ({ home: homedir(), workspaceRoots: [personalRoot, workspace.path ?? []].flat() }),
  });
  // False until a first choice has been applied, so an engine that starts earlier is told no and
  // hears again afterwards.
  let crashReports = false;
  const tellEngine = (): void => engine.post({ type: 'monitoring', sentry: crashReports });
  const follow = async (choice: TelemetryConsent): Promise<void> => {
    ({ crashReports } = await monitoring.apply(choice));
    tellEngine();
  };
  void consent.read().then(follow);
  ending.add('telemetry', () => monitoring.stop());
  return {
    engineStarted: tellEngine,
    channels(wire) {
      handleIpc(wire, 'telemetry.get', () => consent.read());
      handleIpc(wire, 'telemetry.set', async (choices) => {
        const stored = await consent.set(choices);
        // Not awaited, so the page gets its answer without waiting for a client to load.
        void follow(stored);
        return stored;
      });
    },
  };
}
