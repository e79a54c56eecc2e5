// For the engine, which runs plugins in a thread and gives them what they ask for.
export * from './index.ts';
export * from './bridge/announce.ts';
export * from './bridge/bridge-state.ts';
export * from './bridge/guest-bridge.ts';
export * from './bridge/invoke.ts';
export type * from './bridge/neighbours.ts';
export { readNonSensitiveSettings, readPluginPackageText, writeNonSensitiveSettings } from './bridge/own-data.ts';
export { threadedPluginHost } from './thread/plugin-threads.ts';
