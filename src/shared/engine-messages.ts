// What the shell process and the engine process tell each other, beside the engine's notices.
import { PluginGrantEntry } from '@corvelane/protocol/model/plugins/plugin-grants';
import { PluginWatchRecord } from '@corvelane/protocol/model/plugins/plugin-watches';
import { Actor } from '@corvelane/protocol/model/vocabulary';
import { record, z } from '@corvelane/protocol/util/schema';

const Texts = z.record(z.string(), z.string());

/** The sign-in of this device at the account. */
export const DeviceSession = record({
  api: z.string(),
  userId: z.string(),
  cookie: z.string(),
  /** Sent with each request of this sign-in. */
  appVersion: z.string(),
});
export type DeviceSession = z.infer<typeof DeviceSession>;

/**
 * Lets one connector start one program. The shell leaves out what was allowed for another bundle than the one that is
 * unpacked now.
 */
const ConsentedCommand = record({ connectorId: z.string(), commandHash: z.string() });
type ConsentedCommand = z.infer<typeof ConsentedCommand>;

/** Everything secret that the engine works with. Each message replaces all that it had. */
export const WorkerSecrets = record({
  providerKeys: Texts,
  providerBaseUrls: Texts,
  /** By connector id, colon and name. */
  connectorSecrets: Texts,
  /** Access tokens by connector id; what renews them stays with the shell. */
  connectorTokens: Texts,
  /**
   * By connector id, the `connectorOrigin` that secrets and sign-in were given for. No other server gets them, and none
   * at all where this says nothing. Local programs need no entry: the person allows each one with all that it gets.
   */
  connectorOrigins: Texts,
  consentedCommands: z.array(ConsentedCommand),
  signedInConnectors: z.array(z.string()),
  /** By plugin id, colon and name. */
  pluginSettings: Texts,
  cloudSession: DeviceSession.nullable(),
  /** What the person's other devices call this one. */
  deviceName: z.string(),
});
export type WorkerSecrets = z.infer<typeof WorkerSecrets>;

/** Where the embedding thread finds its model, or may fetch one. */
export const EmbeddingPlace = record({ modelPath: z.string(), allowDownload: z.boolean(), cacheDir: z.string() });
export type EmbeddingPlace = z.infer<typeof EmbeddingPlace>;

/** What this device knows of a folder without asking it. In any other, nothing goes on that another computer began. */
const Remembered = record({
  /** The names under which it keeps its own state in workspaces. */
  desks: z.array(z.string()),
  /** It worked with this workspace before there were such names. */
  isKnown: z.boolean(),
});
export type Remembered = z.infer<typeof Remembered>;

export const InitMessage = WorkerSecrets.extend({
  type: z.literal('init'),
  workspacePath: z.string(),
  /**
   * What must stand there: a workspace where one was opened before, or at least the folder. Nothing is made in place of one
   * that was renamed, moved or unmounted.
   */
  expected: z.enum(['workspace', 'folder']).optional(),
  remembered: Remembered,
  personalRoot: z.string(),
  user: Actor,
  /** Tells this installation's versions of a page from those of the person's other devices. */
  device: z.string(),
  embedding: EmbeddingPlace,
  /** Signs tool approvals, so that an edited transcript cannot forge one. */
  approvalSecret: z.string().optional(),
  connectorsDir: z.string(),
  pluginAuditDir: z.string(),
  builtInServersDir: z.string(),
  externalAgentsDir: z.string(),
  nodeExecPath: z.string(),
  appVersion: z.string(),
  monitoring: record({ available: z.boolean(), sentry: z.boolean() }),
  cloudApi: z.string(),
  templatesCacheDir: z.string(),
});
export type InitMessage = z.infer<typeof InitMessage>;

const PluginGrantsMessage = record({
  type: z.literal('pluginGrants'),
  grants: z.array(PluginGrantEntry),
  disabled: z.array(z.string()),
  /** Counts up from 1 in each run of the shell; an older message than the last one applied counts for nothing. */
  seq: z.number(),
});
const PluginWatchesMessage = record({ type: z.literal('pluginWatches'), watches: z.array(PluginWatchRecord) });
const PluginWatchSyncFailedMessage = record({
  type: z.literal('pluginWatchSyncFailed'),
  pluginId: z.string(),
});

export const PluginMainToWorkerMessage = z.discriminatedUnion('type', [
  PluginGrantsMessage,
  PluginWatchesMessage,
  PluginWatchSyncFailedMessage,
]);
export type PluginMainToWorkerMessage = z.infer<typeof PluginMainToWorkerMessage>;

export const MainToWorkerMessage = z.discriminatedUnion('type', [
  InitMessage,
  WorkerSecrets.extend({ type: z.literal('secrets') }),
  PluginMainToWorkerMessage,
  record({ type: z.literal('monitoring'), sentry: z.boolean() }),
  /** Where the engine finds the person's programs from now on. */
  record({ type: z.literal('path'), path: z.string() }),
  /** Brings a window's port. */
  record({ type: z.literal('attach') }),
  record({ type: z.literal('shutdown') }),
]);
export type MainToWorkerMessage = z.infer<typeof MainToWorkerMessage>;

/** A start that came malformed, which the shell must hear of. */
export const InitAttempt = record({ type: z.literal('init') });

/** Tells the shell that a connector's server refused the sign-in or key that the engine has for it. */
export const ConnectorExpiredMessage = record({ type: z.literal('connector.expired'), id: z.string() });
export type ConnectorExpiredMessage = z.infer<typeof ConnectorExpiredMessage>;

/** From now on this device knows the workspace, by the desk that it has there. */
export const WorkspaceKnownMessage = record({ type: z.literal('workspace.known'), desk: z.string() });
export type WorkspaceKnownMessage = z.infer<typeof WorkspaceKnownMessage>;
