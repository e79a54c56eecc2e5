// What the process runs beside the engine, as far as its start, its end and its windows deal with it.
import type { discoverModels } from '@corvelane/agents/models/discovery';
import type { ExternalCatalog } from '@corvelane/agents/models/external-models';
import type { SkillBundle } from '@corvelane/agents/skills/bundle';
import type { Engine } from '@corvelane/core/engine/engine';
import type { Actor, CloudSyncStatus, EngineEvent, FileSettings } from '@corvelane/protocol';
import type { PluginGrantEntry } from '@corvelane/protocol/model/plugins/plugin-grants';
import type { PluginWatchRecord } from '@corvelane/protocol/model/plugins/plugin-watches';
import type { DeviceSession, InitMessage, WorkerSecrets } from '@corvelane/shared/engine-messages';
import type { Emitter } from '@corvelane/protocol/util/emitter';
import type { RelayChannel } from './canvas-channels.ts';
import type { CrashReporter } from './crash-reports.ts';
import type { Secrets } from './secrets.ts';

/** Follows a cloud workspace with the folder that it was given. */
export interface CloudSync {
  session(signIn: DeviceSession | null): void;
  status(): CloudSyncStatus;
  /** Nothing, as long as the cloud does not know the canvas. */
  canvasChannel(path: string, receive: (text: string) => void): RelayChannel | null;
  fileSettingsChanged(before: FileSettings, now: FileSettings): Promise<void>;
  stop(): Promise<void>;
}

/** The person's own folder, opened once more on its own to follow the account. */
export interface PersonalFolder {
  readonly engine: { readonly events: Emitter<EngineEvent> };
  session(signIn: DeviceSession | null): void;
  stop(): Promise<void>;
}

export interface Plugins {
  applyGrants(grants: readonly PluginGrantEntry[], disabled: readonly string[], seq: number): void;
  applyWatches(watches: readonly PluginWatchRecord[]): void;
  noteWatchSyncFailed(pluginId: string): void;
  start(engine: Engine): Promise<void>;
  /** The skills that enabled plugins ship, sorted by key. */
  skillBundles(): Promise<SkillBundle[]>;
  dispose(): Promise<void>;
}

/** The vendors' own agent programs. */
export interface ExternalAgents {
  /** Of those that are installed, signed in and not switched off. */
  catalogs(disabledProviders: readonly string[]): Promise<ExternalCatalog[]>;
  dispose(): Promise<void>;
}

/** Open connections to connectors. */
export interface Connectors {
  /** The next use connects again. */
  invalidate(connectorId: string): Promise<void>;
  closeAll(): Promise<void>;
}

/** What the shell told at the start, without what it may replace at any time. */
export type StartSettings = Omit<InitMessage, keyof WorkerSecrets | 'type'>;

export interface Person {
  actor: Actor;
  device: string;
  signIn: DeviceSession | null;
}

export interface Services {
  createPlugins(from: { secrets: Secrets; tellShell: (notice: unknown) => void }): Plugins;
  createExternalAgents(settings: StartSettings): ExternalAgents;
  createConnectors(from: { settings: StartSettings; secrets: Secrets; plugins: Plugins }): Connectors;
  createCloudSync(engine: Engine, person: Person, deviceName: () => string): CloudSync;
  openPersonalFolder(root: string, person: Person): Promise<PersonalFolder | null>;
  readonly discoverModels: typeof discoverModels;
  readonly loadCrashReporter: () => Promise<CrashReporter>;
}
