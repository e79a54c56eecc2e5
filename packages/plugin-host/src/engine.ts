// For the engine, which runs plugins in a thread and gives them what they ask for. The script engine itself is loaded there.
export * from './bridge/announce.ts';
export * from './bridge/bridge-state.ts';
export * from './bridge/guest-bridge.ts';
export * from './bridge/invoke.ts';
export type * from './bridge/neighbours.ts';
export { readNonSensitiveSettings, readPluginPackageText, writeNonSensitiveSettings } from './bridge/own-data.ts';
export * from './limits.ts';
export type { PluginHost } from './plugin-host.ts';
export type { RunningPlugin } from './running-plugin.ts';
export { threadedPluginHost } from './thread/plugin-threads.ts';
export { VmGuestError } from './vm/errors.ts';
