// What the engine asks the shell to keep of plugins on this computer.
import { PluginGrantEntry } from '../model/plugins/plugin-grants.ts';
import { PackageFingerprint } from '../model/plugins/plugin-ids.ts';
import { PluginWatchRecord } from '../model/plugins/plugin-watches.ts';
import { record, z } from '../util/schema.ts';

/**
 * A package changed and asks for nothing that was not approved, so its approval goes over to the new files. It holds only
 * while the shell's fingerprint is still the expected one.
 */
export const PluginRebindNotice = PluginGrantEntry.omit({ grant: true }).extend({
  type: z.literal('plugin.rebind'),
  pluginId: z.string().min(1),
  expectedPriorFingerprint: PackageFingerprint,
  fingerprint: PackageFingerprint,
});
export type PluginRebindNotice = z.infer<typeof PluginRebindNotice>;

/** All that a plugin watches now, for the next start. */
export const PluginWatchSyncNotice = record({
  type: z.literal('plugin.watch.sync'),
  pluginId: z.string().min(1),
  records: z.array(PluginWatchRecord),
});
type PluginWatchSyncNotice = z.infer<typeof PluginWatchSyncNotice>;

export const PluginNotice = z.discriminatedUnion('type', [PluginRebindNotice, PluginWatchSyncNotice]);
export type PluginNotice = z.infer<typeof PluginNotice>;
