import { PluginGrant } from '@corvelane/protocol/model/plugins/plugin-grants';
import { PluginHeaderIconRef } from '@corvelane/protocol/model/plugins/plugin-header-icons';
import { PluginPermissions } from '@corvelane/protocol/model/plugins/plugin-permissions';
import { record, z } from '@corvelane/protocol/util/schema';

const named = z.string().min(1);
const Id = record({ pluginId: named });

export const PLUGIN_ARGS = {
  'plugin.grant': z.tuple([
    record({
      // For which device it counts, the shell adds itself.
      grant: PluginGrant.omit({ environment: true, formatVersion: true }),
      approvedPermissions: PluginPermissions.optional(),
    }),
  ]),
  'plugin.revoke': z.tuple([Id]),
  'plugin.setDisabled': z.tuple([Id.extend({ disabled: z.boolean() })]),
  'plugin.setSetting': z.tuple([Id.extend({ name: named, value: z.string() })]),
  'plugin.settingsState': z.tuple([Id.extend({ names: z.array(named) })]),
  'plugin.hiddenHeaderIcons': z.tuple([]),
  'plugin.setHeaderIconHidden': z.tuple([record({ ref: PluginHeaderIconRef, hidden: z.boolean() })]),
} as const;
