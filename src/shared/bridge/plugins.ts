import type { PluginGrant, PluginHeaderIconRef, PluginPermissions } from '@corvelane/protocol';

/** The shell adds for which device it counts. */
interface PluginGrantRequest {
  grant: Omit<PluginGrant, 'environment' | 'formatVersion'>;
  approvedPermissions?: PluginPermissions;
}

export interface PluginsBridge {
  grantPlugin(record: PluginGrantRequest): Promise<void>;
  revokePlugin(pluginId: string): Promise<void>;
  setPluginDisabled(pluginId: string, disabled: boolean): Promise<void>;
  pluginSetSetting(pluginId: string, name: string, value: string): Promise<void>;
  /** Whether each has a value; the values stay with the shell. */
  pluginSettingsState(pluginId: string, names: string[]): Promise<{ set: Record<string, boolean> }>;
  pluginHiddenHeaderIcons(): Promise<{ refs: PluginHeaderIconRef[] }>;
  pluginSetHeaderIconHidden(ref: PluginHeaderIconRef, hidden: boolean): Promise<void>;
}
