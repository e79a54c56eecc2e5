/*
 * Schemas for a reference to one header icon of a plugin and for the stored list of those hidden.
 */
import { record, z } from '../../util/schema.ts';
import { PluginContributionId } from './plugin-ids.ts';

export const PluginHeaderIconRef = record({
  pluginId: z.string().min(1),
  kind: z.enum(['command', 'view']),
  id: PluginContributionId,
});
export type PluginHeaderIconRef = z.infer<typeof PluginHeaderIconRef>;

/**
 * Compares field by field; a command and a view of one plugin that share an id stay distinct.
 */
export const sameHeaderIcon = (a: PluginHeaderIconRef, b: PluginHeaderIconRef): boolean =>
  a.pluginId === b.pluginId && a.kind === b.kind && a.id === b.id;

/** The header icons that the person chose to hide. */
export const PluginUiStoreFile = record({
  formatVersion: z.literal(1),
  hiddenHeaderIcons: z.array(PluginHeaderIconRef),
});
export type PluginUiStoreFile = z.infer<typeof PluginUiStoreFile>;
