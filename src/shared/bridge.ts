import type { AccountBridge, PersonalFolderBridge, ProviderKeysBridge, SettingsSyncBridge } from './bridge/account.ts';
import type { ConnectorsBridge } from './bridge/connectors.ts';
import type { KeptTextsBridge } from './bridge/kept-texts.ts';
import type { PluginsBridge } from './bridge/plugins.ts';
import type { ProvidersBridge } from './bridge/providers.ts';
import type { SystemBridge, TelemetryBridge } from './bridge/system.ts';
import type { WindowBridge } from './bridge/window.ts';
import type { CloudWorkspacesBridge, WorkspacesBridge } from './bridge/workspaces.ts';

/** What this device keeps for the open workspace, and neither the workspace's files nor the account do. */
export interface DeviceState {
  editorFolds: Record<string, number[]>;
  closedFolders: string[] | null;
  cloudNoticeSeen: string[];
  unsavedDrawings: Record<string, string>;
  /** Hosts approved or taken back before this device knew what the account holds, by cloud workspace and host. */
  untoldHosts: Record<string, boolean>;
}

/** All that the page can ask of the shell; the global `corvelane` of the page. */
export interface Bridge
  extends WindowBridge, WorkspacesBridge, SystemBridge, ProvidersBridge, ConnectorsBridge, PluginsBridge {
  keptTexts: KeptTextsBridge;
  workspaceState: { get(): Promise<DeviceState>; patch(patch: Partial<DeviceState>): Promise<void> };
  account: AccountBridge;
  personalFolder: PersonalFolderBridge;
  cloud: CloudWorkspacesBridge & ProviderKeysBridge;
  settingsSync: SettingsSyncBridge;
  telemetry: TelemetryBridge;
}
