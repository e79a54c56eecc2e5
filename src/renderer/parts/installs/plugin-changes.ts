import { grantedCapabilitiesOf, type PluginPermissions } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginsBridge } from '@corvelane/shared/bridge/plugins';
import type { Params } from '../../app/engine/contract.ts';
import type { EngineService } from '../../app/engine/engine-service.ts';

/** What the person sets up, allows and removes of plugins. */
export function pluginChanges(engine: EngineService, bridge: PluginsBridge) {
  const { client } = engine;
  async function pluginTrustChanged(): Promise<void> {
    await engine.refreshPluginRows();
    await engine.refreshConnectors();
    await engine.refreshConnectorConnections();
  }

  return {
    getPluginSettings: async (pluginId: string) => (await client['plugins.getSettings']({ pluginId })).values,
    savePluginSettings: async (pluginId: string, values: Params<'plugins.saveSettings'>['values']): Promise<void> => {
      await client['plugins.saveSettings']({ pluginId, values });
    },
    pluginSpend: (pluginId: string) => client['plugins.spend']({ pluginId }),

    previewPluginImport: (source: string) => client['plugin.importPreview']({ source }),
    importPlugins: async (id: string, pluginIds: string[]) => (await client['plugin.import']({ id, pluginIds })).count,
    removePlugin: async (id: string, deleteData: boolean): Promise<void> => {
      await client['plugins.remove']({ id, deleteData });
    },
    pluginDataExists: async (id: string) => (await client['plugins.hasData']({ id })).hasData,
    /** Lets the plugin run on this computer with what its manifest asks for. */
    allowPlugin: async (pluginId: string, fingerprint: string, permissions: PluginPermissions = {}): Promise<void> => {
      const [userId, workspaceId] = [engine.userId(), engine.workspaceId()];
      const capabilities = grantedCapabilitiesOf(permissions);
      await bridge.grantPlugin({
        grant: { pluginId, fingerprint, userId, workspaceId, capabilities },
        approvedPermissions: permissions,
      });
      await pluginTrustChanged();
    },
    revokePlugin: async (pluginId: string): Promise<void> => {
      await bridge.revokePlugin(pluginId);
      await pluginTrustChanged();
    },
    setPluginDisabled: async (pluginId: string, disabled: boolean): Promise<void> => {
      await bridge.setPluginDisabled(pluginId, disabled);
      await pluginTrustChanged();
    },
  };
}
