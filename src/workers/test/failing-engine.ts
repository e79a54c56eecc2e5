// The engine with services that fail, and quote what they should not.
import { runEngineProcess } from '../engine-process.ts';
import { workspaceServices } from '../services.ts';
import type { Service, Workspace } from '../workspace/workspace.ts';

/**
 * Puts the provider keys into the error on purpose, so that a test can see whether they get out.
 */
const failWith = (what: string, { secrets }: Workspace): never => {
  throw new Error(`${what} failed with ${JSON.stringify(secrets.current.providerKeys)}`);
};

const failing =
  <T>(what: string, load: () => Promise<Service<T>>) =>
  async (): Promise<Service<T>> => {
    const { start, ...service } = await load();
    return {
      ...service,
      async start(workspace, ending) {
        // Added before the real start, so the ending fails even if that start does.
        ending.add(what, () => failWith(what, workspace));
        const started = await start!(workspace, ending);
        // Set after the real start, since a later reader of the same kind replaces the earlier
        // one. It throws when the shell sends that message.
        workspace.shell.read('pluginWatchSyncFailed', () => failWith('watches', workspace));
        return started;
      },
    };
  };

runEngineProcess({
  ...workspaceServices,
  plugins: failing('plugins', workspaceServices.plugins),
  cloud: failing('sync', workspaceServices.cloud),
});
