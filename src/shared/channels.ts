// Runs in the page too, before its own scripts, so it imports nothing but types.
import type { Bridge } from './bridge.ts';

/** How one method of the page's bridge uses its channel. */
export type Route =
  /** Waits for the shell's answer. With `fields` the arguments travel as one record, without those not given. */
  | { readonly ask: string; readonly fields?: readonly string[] }
  /** Tells the shell something, with no answer. */
  | { readonly say: string }
  /** Hears what the shell tells. */
  | { readonly on: string };

/**
 * Asks for a route for every method, and walks into groups such as `account` to do the same there.
 * Used with `satisfies` below, it makes a forgotten or misspelt method a compile error, while `as
 * const` keeps the literal channel names that the later types read. It does not compare the kind
 * of route with the method: an `ask` route on a method that returns no promise passes here, and
 * only its Answer becomes never.
 */
export type Routes<Methods> = {
  /**
   * Parameters of type never let a function with any parameters match. What is no function counts
   * as a group: `keptTexts` has to hold routes for list, keep and drop.
   */
  readonly [Name in keyof Methods]: Methods[Name] extends (...args: never) => unknown ? Route : Routes<Methods[Name]>;
};

/** Every method of the bridge that has a channel, which is all but one. */
export const BRIDGE_ROUTES = {
  onMenuInvoke: { on: 'menu.invoke' },
  sendMenuState: { say: 'menu.state' },
  nativeEdit: { say: 'native-edit' },
  requestEnginePort: { say: 'request-engine-port' },
  windowReady: { say: 'window-ready' },
  showFramesIn: { say: 'frame-colours' },
  reloadWindow: { say: 'reload-window' },
  onEngineUnavailable: { on: 'engine.unavailable' },
  restartEngine: { ask: 'restart-engine' },
  registerSandboxDocument: { ask: 'sandbox-document.register' },
  revokeSandboxDocument: { ask: 'sandbox-document.revoke' },
  appState: { ask: 'app-state' },
  openWorkspace: { ask: 'open-workspace' },
  pickWorkspaceFolder: { ask: 'pick-workspace-folder' },
  pickImportSource: { ask: 'pick-import-source' },
  pickFolder: { ask: 'pick-folder' },
  pickFolderInsideWorkspace: { ask: 'pick-folder-inside-workspace' },
  pickMcpbFile: { ask: 'pick-mcpb-file' },
  providerState: { ask: 'provider.state' },
  setSecret: { ask: 'secret.set' },
  openKeychain: { ask: 'keychain.open' },
  onKeychainOpened: { on: 'keychain.opened' },
  setProviderBaseUrl: { ask: 'provider.setBaseUrl' },
  fetchLinkMeta: { ask: 'fetch-link-meta' },
  revealInFinder: { ask: 'reveal-in-finder' },
  openFileExternally: { ask: 'open-file-externally' },
  revealAttachmentInFolder: { ask: 'reveal-attachment-in-folder' },
  recentWorkspaces: { ask: 'recent-workspaces' },
  switchWorkspace: { ask: 'switch-workspace' },
  renameWorkspace: { ask: 'rename-workspace' },
  removeWorkspace: { ask: 'remove-workspace' },
  revealWorkspace: { ask: 'reveal-workspace' },
  machineResources: { ask: 'machine-resources' },
  exportDiagnostics: { ask: 'export-diagnostics' },
  saveFileCopy: { ask: 'save-file-copy' },
  checkForUpdates: { ask: 'updates.check' },
  updateState: { ask: 'updates.state' },
  installUpdate: { ask: 'updates.install' },
  onUpdateState: { on: 'updates.stateChanged' },
  openLogsFolder: { ask: 'open-logs-folder' },
  copyDiagnostics: { ask: 'copy-diagnostics' },
  reportProblem: { ask: 'report-problem' },
  backupWorkspace: { ask: 'backup-workspace' },
  onboardingComplete: { ask: 'onboarding.complete' },
  resetApp: { ask: 'reset-app' },
  moveWorkspace: { ask: 'move-workspace' },
  connectorConnect: { ask: 'connector.connect', fields: ['id', 'url', 'auth'] },
  connectorAccountRedirectUrl: { ask: 'connector.accountRedirectUrl' },
  connectorDisconnect: { ask: 'connector.disconnect', fields: ['id', 'removed'] },
  connectorMoveToAccount: { ask: 'connector.moveToAccount', fields: ['connectors'] },
  connectorConnectionState: { ask: 'connector.connectionState', fields: ['connectors'] },
  connectorSetSignedIn: { ask: 'connector.setSignedIn', fields: ['id', 'signedIn'] },
  connectorSetSecret: { ask: 'connector.setSecret', fields: ['id', 'name', 'value', 'url'] },
  connectorConsent: { ask: 'connector.consent', fields: ['id', 'command', 'args', 'env', 'plugin'] },
  connectorInstallBundle: { ask: 'connector.installBundle', fields: ['id', 'filePath', 'userConfig'] },
  connectorGetUserConfig: { ask: 'connector.getUserConfig', fields: ['id'] },
  connectorSetUserConfigValue: { ask: 'connector.setUserConfigValue', fields: ['id', 'name', 'value'] },
  onConnectorConnectionChanged: { on: 'connector.connectionChanged' },
  grantPlugin: { ask: 'plugin.grant' },
  revokePlugin: { ask: 'plugin.revoke', fields: ['pluginId'] },
  setPluginDisabled: { ask: 'plugin.setDisabled', fields: ['pluginId', 'disabled'] },
  pluginSetSetting: { ask: 'plugin.setSetting', fields: ['pluginId', 'name', 'value'] },
  pluginHiddenHeaderIcons: { ask: 'plugin.hiddenHeaderIcons' },
  pluginSetHeaderIconHidden: { ask: 'plugin.setHeaderIconHidden', fields: ['ref', 'hidden'] },
  pluginSettingsState: { ask: 'plugin.settingsState', fields: ['pluginId', 'names'] },
  keptTexts: { list: { ask: 'keptTexts.list' }, keep: { ask: 'keptTexts.keep' }, drop: { ask: 'keptTexts.drop' } },
  workspaceState: { get: { ask: 'workspaceState.get' }, patch: { ask: 'workspaceState.patch' } },
  account: {
    state: { ask: 'account.state' },
    signIn: { ask: 'account.signIn' },
    signOut: { ask: 'account.signOut' },
    updateProfile: { ask: 'account.updateProfile' },
    manage: { ask: 'account.manage' },
    onState: { on: 'account.stateChanged' },
  },
  personalFolder: {
    open: { ask: 'personalFolder.open' },
    importDeclined: { ask: 'personalFolder.importDeclined' },
    declineImport: { ask: 'personalFolder.declineImport' },
  },
  cloud: {
    workspaces: { ask: 'cloud.workspaces' },
    createWorkspace: { ask: 'cloud.createWorkspace' },
    renameWorkspace: { ask: 'cloud.renameWorkspace' },
    deleteWorkspace: { ask: 'cloud.deleteWorkspace' },
    openWorkspace: { ask: 'cloud.openWorkspace' },
    providerKeys: { ask: 'cloud.providerKeys' },
    setProviderKey: { ask: 'cloud.setProviderKey' },
    sendProviderKey: { ask: 'cloud.sendProviderKey' },
    removeProviderKey: { ask: 'cloud.removeProviderKey' },
  },
  settingsSync: { changed: { say: 'settingsSync.changed' }, pull: { ask: 'settingsSync.pull' } },
  telemetry: { get: { ask: 'telemetry.get' }, set: { ask: 'telemetry.set' } },
} as const satisfies Routes<Omit<Bridge, 'pathForFile'>>;

/** On this channel the shell sends a page its port to the engine, which reaches the page as a message of its window. */
export const ENGINE_PORT_CHANNEL = 'engine-port';
/**
 * A window message has no channel name, so it needs a value of its own to be recognised by.
 */
export const ENGINE_PORT_MESSAGE = 'corvelane:engine-port';

/** Pairs every route with the method that takes it. */
type Pairs<Table, Methods> = {
  /**
   * Only names found in both are paired, so pathForFile, which has no route, drops out. An entry
   * that is a route gives one pair, and a group is walked into. The index at the end turns the
   * record into a union of its pairs: windowReady gives the route with say "window-ready" together
   * with the method that takes nothing and returns void.
   */
  [Name in keyof Table & keyof Methods]: Table[Name] extends Route
    ? { route: Table[Name]; method: Methods[Name] }
    : Pairs<Table[Name], Methods[Name]>;
}[keyof Table & keyof Methods];
/**
 * One flat union in which the names of groups and methods are gone, so the channel is what
 * identifies a pair. The two methods called openWorkspace stay apart as "open-workspace" and
 * "cloud.openWorkspace". Channel names must therefore be unique: if two methods shared one, their
 * types would merge in Answer or Told.
 */
type Pair = Pairs<typeof BRIDGE_ROUTES, Bridge>;
/**
 * Extract goes by assignability, so a route with more properties still matches: asking for
 * "plugin.revoke" finds revokePlugin, although its route also lists fields.
 */
type MethodOf<Use extends Route> = Extract<Pair, { route: Use }>['method'];

/**
 * Follows from the table, so a new `ask` entry there extends it. Answer accepts these names alone:
 * for "app-state" it gives AppState, for "workspaceState.patch" void, while "reload-window" does
 * not compile, being a `say` channel.
 */
export type AskChannel = Extract<Pair['route'], { ask: string }>['ask'];
/**
 * The methods behind these channels return void, so the page does not learn from the call whether
 * the shell acted on it.
 */
export type SayChannel = Extract<Pair['route'], { say: string }>['say'];
/**
 * Told reads the value from the listener's parameter: "updates.stateChanged" gives UpdateState,
 * "connector.connectionChanged" a string. It ignores what the method returns, so onMenuInvoke fits
 * too, though it returns nothing where the others return an Unsubscribe. The engine's port channel
 * is not in the table and so is not among these names.
 */
export type TellChannel = Extract<Pair['route'], { on: string }>['on'];

/** What the page's method promises of the channel's answer. */
export type Answer<Channel extends AskChannel> =
  MethodOf<{ ask: Channel }> extends (...args: never) => Promise<infer Value> ? Value : never;

/** What the page's listeners on the channel take. */
export type Told<Channel extends TellChannel> =
  MethodOf<{ on: Channel }> extends (hear: (value: infer Value) => void) => unknown ? Value : never;
