// What the engine gives the plugins' bridge to work with. Paths are the workspace's own; plugins are named by their
// package folder.
import type { EngineEvent, FetchReach } from '@corvelane/protocol';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import type {
  PluginGrantedCapabilities,
  PluginPermissionId,
} from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginSpendCall } from '@corvelane/protocol/model/plugins/plugin-spend';
import type { PluginWatchEventKind, PluginWatchSpec } from '@corvelane/protocol/model/plugins/plugin-watches';
import type { AiFunding } from '@corvelane/protocol/model/vocabulary';

export interface PluginNeighbours {
  workspace: PluginWorkspace;
  broker: PluginBroker;
  /** What the plugin was granted; nothing without a grant, or while the person has it switched off. */
  capabilities: (pluginId: string) => PluginGrantedCapabilities | undefined;
  manifest: (pluginId: string) => Promise<PluginManifest | null>;
  /** The value of a setting that the workspace must not hold. */
  secretSetting: (pluginId: string, name: string) => string | undefined;
  /** The store of what plugins keep, one folder for each. */
  data: PluginDataStore;
  /** A file of the plugin's own package, every link followed; nothing when it is not there or lies elsewhere. */
  packageFile: (pluginId: string, path: string) => Promise<PluginPackageFile | null>;
  /** Asks `authorize` before it contacts an address, and follows redirects no further than that allows. */
  fetch: (url: string, init: PluginFetchInit, authorize: (url: string) => FetchReach | null) => Promise<FetchedText>;
  watches: PluginWatches;
  ai: PluginAi;
  /** To every window. */
  emit: (event: EngineEvent) => void;
  /** Logs a sentence about the plugin, and has the windows look at it again. */
  emitStatus: (pluginId: string, sentence: string) => void;
}

export interface PluginWorkspace {
  /** The page as it stands, with what its editors have not written yet. */
  read: (path: string) => Promise<string>;
  exists: (path: string) => Promise<boolean>;
  /**
   * Credits the plugin, keeps the change in the history, and refuses to replace what is no text. `known` is the text that
   * the plugin changed: what others have written since stays.
   */
  write: (pluginId: string, path: string, text: string, known?: string) => Promise<unknown>;
  delete: (pluginId: string, path: string) => Promise<unknown>;
  /** Every file below the folder, "" being the whole workspace. */
  files: (folder: string) => Promise<readonly string[]>;
  /** The best hits first. */
  search: (query: string, limit: number) => Promise<readonly { path: string; snippet: string }[]>;
  /** False for what no permission covers: hidden data, machinery, and whatever leads out of the workspace. */
  isContent: (path: string) => boolean;
}

export interface PluginAsk {
  pluginId: string;
  capability: PluginPermissionId;
  resource?: string;
  /** The page that the plugin was called for. */
  currentPage?: string;
}

interface PluginBroker {
  /** "ask" is a refusal too: of what the plugin declared as optional. */
  decide: (ask: PluginAsk) => 'allow' | 'ask' | 'deny';
  networkReach: (ask: { pluginId: string; url: string }) => FetchReach | null;
}

interface PluginDataStore {
  read: (path: string) => Promise<string>;
  writeAtomic: (path: string, text: string) => Promise<void>;
}

export interface PluginPackageFile {
  size: number;
  text: () => Promise<string>;
}

export interface PluginFetchInit {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}
interface FetchedText {
  ok: boolean;
  status: number;
  bodyText: string;
}

export interface PluginWatches {
  /** Fails with "permission-denied" outside what the plugin may read. */
  register: (pluginId: string, watchId: string, spec: PluginWatchSpec) => Promise<void>;
  /** Drops the plugin's watches other than these. */
  reconcileAfterBoot: (pluginId: string, watchIds: readonly string[]) => Promise<void>;
  /** The plugin is about to cause these events itself, and is not to hear of them. */
  notePendingSelfWrite: (pluginId: string, path: string, kinds: readonly PluginWatchEventKind[]) => void;
  clearPendingSelfWrite: (pluginId: string, path: string) => void;
}

export interface PluginAiModel {
  modelRef: string;
  funding: AiFunding;
}
export type PluginAiCall = Omit<PluginSpendCall, 'at'>;

export interface PluginAi {
  model: (pluginId: string) => Promise<PluginAiModel>;
  prompt: (
    pluginId: string,
    prompt: string,
    signal: AbortSignal,
    model: PluginAiModel,
  ) => Promise<{ text: string; costUsd: number; modelRef: string }>;
  /** The cap and what was spent, once this month's spend and the pending amount have reached the cap. */
  check: (
    pluginId: string,
    pendingUsd: number,
    funding: AiFunding,
  ) => Promise<{ capUsd: number; spentUsd: number } | null>;
  record: (pluginId: string, calls: readonly PluginAiCall[]) => Promise<void>;
}
