/*
 * Schemas for the file watches of plugins, from the event kinds up to the stored file, where each
 * record ties a pattern and its events to a plugin and a watch id.
 */
import { record, z } from '../../util/schema.ts';

export const PluginWatchEventKind = z.enum(['create', 'change', 'delete']);
export type PluginWatchEventKind = z.infer<typeof PluginWatchEventKind>;

/** A pattern of workspace paths. It can only narrow what the plugin may read. */
export const PluginWatchSpec = record({ pattern: z.string().min(1), events: z.array(PluginWatchEventKind).min(1) });
export type PluginWatchSpec = z.infer<typeof PluginWatchSpec>;

export const PluginWatchRecord = record({
  pluginId: z.string().min(1),
  watchId: z.string().min(1),
  spec: PluginWatchSpec,
});
export type PluginWatchRecord = z.infer<typeof PluginWatchRecord>;

/**
 * The list of watches may be empty, but a watch without events is refused.
 */
export const PluginWatchStoreFile = record({ formatVersion: z.literal(1), watches: z.array(PluginWatchRecord) });
export type PluginWatchStoreFile = z.infer<typeof PluginWatchStoreFile>;
