import { join } from 'node:path';
import { PluginNotice } from '@corvelane/protocol/ipc/plugin-notices';
import { PluginWatchStoreFile } from '@corvelane/protocol/model/plugins/plugin-watches';
import { versionedJsonStore } from '@corvelane/storage/versioned-store';
import { clearPluginConnectorState } from '../connectors/kept-connectors.ts';
import { readOrMintDeviceId } from '../files/device-id.ts';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { grantStore } from './grant-store.ts';
import { headerIconsOf } from './header-icons.ts';

/** Begins the names of plugins' settings in the vault, before "<plugin id>:<setting>". */
const IN_VAULT = 'plugin:';

/** What the person decides about plugins. It is kept on this computer, out of reach of whoever writes to the workspace. */
export function pluginPart({ userData, workspace, engine, vault, connectors, pushSecrets }: Shell): ShellPart {
  const grants = grantStore(join(userData, 'plugins.json'));
  const watches = versionedJsonStore({
    filePath: join(userData, 'plugin-watches.json'),
    schema: PluginWatchStoreFile,
    format: { key: 'formatVersion', version: 1 },
    fresh: (): PluginWatchStoreFile => ({ formatVersion: 1, watches: [] }),
  });
  const icons = headerIconsOf(workspace);
  let lastPush = 0;

  async function pushGrants(): Promise<void> {
    // Taken before the file is read, so that an older state never passes for the newer one.
    lastPush += 1;
    const seq = lastPush;
    const { grants: entries, disabled } = await grants.read();
    engine.post({ type: 'pluginGrants', grants: entries, disabled, seq });
  }

  const keepWatches = (pluginId: string, records: PluginWatchStoreFile['watches']): Promise<void> =>
    watches.update((file) => {
      const others = file.watches.filter((watch) => watch.pluginId !== pluginId);
      return { write: { ...file, watches: [...others, ...records] }, result: undefined };
    });

  async function take(notice: PluginNotice): Promise<void> {
    const { type, pluginId } = notice;
    try {
      if (type === 'plugin.watch.sync') await keepWatches(pluginId, notice.records);
      else if (await grants.rebind(notice)) await pushGrants();
    } catch (error) {
      console.error(`${type} failed for ${pluginId}`, error);
      if (type === 'plugin.watch.sync') engine.post({ type: 'pluginWatchSyncFailed', pluginId });
    }
  }

  return {
    secrets: () => ({
      pluginSettings: Object.fromEntries(
        Object.entries(vault.stored())
          .filter(([name]) => name.startsWith(IN_VAULT))
          .map(([name, value]) => [name.slice(IN_VAULT.length), value]),
      ),
    }),
    async engineStarted() {
      try {
        await pushGrants();
        engine.post({ type: 'pluginWatches', watches: (await watches.read()).watches });
      } catch (error) {
        // The workspace opens all the same, and its plugins wait.
        console.error('what plugins may do on this computer could not be read', error);
      }
    },
    engineMessage(message) {
      const notice = PluginNotice.safeParse(message);
      if (notice.success) void take(notice.data);
      return notice.success;
    },
    channels(wire) {
      handleIpc(wire, 'plugin.grant', async ({ grant, approvedPermissions }) => {
        const { pluginId } = grant;
        if (!workspace.path) throw new Error(`cannot grant plugin "${pluginId}": no workspace is open`);
        const { approvedFacts } = await import('./installed-package.ts');
        const { fingerprint, ...facts } = await approvedFacts(workspace.path, pluginId);
        const environment = `device:${readOrMintDeviceId(join(userData, 'device-id'))}`;
        await grants.grant({
          grant: { ...grant, fingerprint, environment, formatVersion: 1 },
          ...(approvedPermissions && { approvedPermissions }),
          ...facts,
        });
        await pushGrants();
      });
      handleIpc(wire, 'plugin.revoke', async ({ pluginId }) => {
        await grants.revoke(pluginId);
        await pushGrants();
        await keepWatches(pluginId, []);
        await clearPluginConnectorState(connectors, pluginId);
        await pushSecrets();
      });
      handleIpc(wire, 'plugin.setDisabled', async ({ pluginId, disabled }) => {
        await grants.setDisabled(pluginId, disabled);
        await pushGrants();
      });
      handleIpc(wire, 'plugin.setSetting', async ({ pluginId, name, value }) => {
        vault.save(`${IN_VAULT}${pluginId}:${name}`, value);
        await pushSecrets();
      });
      handleIpc(wire, 'plugin.settingsState', ({ pluginId, names }) => {
        const stored = vault.stored();
        const isSet = (name: string): boolean => Object.hasOwn(stored, `${IN_VAULT}${pluginId}:${name}`);
        return { set: Object.fromEntries(names.map((name) => [name, isSet(name)])) };
      });
      handleIpc(wire, 'plugin.hiddenHeaderIcons', async () => ({ refs: (await icons()?.hidden()) ?? [] }));
      handleIpc(wire, 'plugin.setHeaderIconHidden', async ({ ref, hidden }) => icons()?.setHidden(ref, hidden));
    },
  };
}
