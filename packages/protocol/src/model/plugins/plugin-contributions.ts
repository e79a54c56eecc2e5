// What a plugin adds to the application. Everything that runs something names one of the plugin's commands.
import { record, z } from '../../util/schema.ts';
import { PluginContributionId } from './plugin-ids.ts';

const Text = z.string().min(1);
const command = PluginContributionId;

export const PluginCommandContribution = record({ id: PluginContributionId, title: Text });
export type PluginCommandContribution = z.infer<typeof PluginCommandContribution>;

/** A chat message that begins with "/" and the token runs the command with the rest of the message. */
export const PluginSlashContribution = record({ token: Text, command });
export type PluginSlashContribution = z.infer<typeof PluginSlashContribution>;

export const PluginViewContribution = record({
  id: PluginContributionId,
  /** The package file that holds the view's HTML. */
  source: Text,
  /** Beside the editor, or in place of one. */
  place: z.enum(['panel', 'pane']),
  title: Text,
  icon: z.string().optional(),
  /** A glob over the workspace paths for which the view is offered. */
  pattern: Text.optional(),
});
export type PluginViewContribution = z.infer<typeof PluginViewContribution>;

export const PluginSettingField = record({
  name: PluginContributionId,
  title: Text,
  type: z.enum(['textfield', 'password', 'checkbox', 'dropdown', 'file', 'folder']),
  /** The choices of a dropdown. */
  data: z.array(z.string()).optional(),
  multiline: z.boolean().optional(),
  default: z.union([z.string(), z.boolean()]).optional(),
  /** A secret, which goes to the keychain and never into the workspace. */
  sensitive: z.boolean().optional(),
});
export type PluginSettingField = z.infer<typeof PluginSettingField>;

export const PluginContributes = record({
  commands: z.array(PluginCommandContribution),
  slash: z.array(PluginSlashContribution),
  menus: z.array(record({ command, where: z.enum(['editor-context', 'file-context', 'tree-context']) })),
  toolbar: z.array(record({ command, icon: Text })),
  header: z.array(record({ command, icon: Text })),
  status: z.array(record({ id: PluginContributionId })),
  /** Icons and colours for entries of the sidebar's tree whose path matches the glob. */
  tree: z.array(record({ match: Text, icon: z.string().optional(), color: z.string().optional() })),
  views: z.array(PluginViewContribution),
  settings: z.array(PluginSettingField),
  /** Package files of snippets and decorations, and whether the plugin suggests text as the person types. */
  editor: record({ snippets: Text, decorations: Text, suggest: z.boolean() }).partial(),
}).partial();
export type PluginContributes = z.infer<typeof PluginContributes>;
