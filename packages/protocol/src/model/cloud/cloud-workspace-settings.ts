// The settings that every device of a cloud workspace shares.
import { removable } from '../../util/removable.ts';
import { strictRecord, z } from '../../util/schema.ts';
import { CommandRequest } from './cloud-resources.ts';
import { InstallSource } from '../plugins/install-sources.ts';
import { TemplateId, TemplateInstallRecord } from '../plugins/installed-templates.ts';
import { PluginDisplayName, PluginFolderName } from '../plugins/plugin-ids.ts';
import { FilesAndLinks, TrashBehaviour } from '../settings/preferences.ts';

export const RecommendedPlugin = strictRecord({ name: PluginDisplayName, source: InstallSource });
export type RecommendedPlugin = z.infer<typeof RecommendedPlugin>;

const recommendedPlugins = z.record(PluginFolderName, RecommendedPlugin);
const templates = z.record(TemplateId, TemplateInstallRecord);

export const WorkspaceSettings = strictRecord({
  schemaVersion: z.literal(1),
  filesAndLinks: FilesAndLinks.optional(),
  trashBehaviour: TrashBehaviour.optional(),
  recommendedPlugins: recommendedPlugins.optional(),
  templates: templates.optional(),
});
export type WorkspaceSettings = z.infer<typeof WorkspaceSettings>;

export const WorkspaceSettingsChanges = WorkspaceSettings.omit({ schemaVersion: true }).extend({
  recommendedPlugins: removable(recommendedPlugins),
  templates: removable(templates),
});
export type WorkspaceSettingsChanges = z.infer<typeof WorkspaceSettingsChanges>;

export const ChangeWorkspaceSettingsRequest = CommandRequest.extend({
  changes: WorkspaceSettingsChanges,
  /** From a device that had its own attachment rule: adopted only by a workspace that has none yet. */
  offered: z.literal(true).optional(),
});
export type ChangeWorkspaceSettingsRequest = z.infer<typeof ChangeWorkspaceSettingsRequest>;

export const WorkspaceSettingsResponse = strictRecord({
  settings: WorkspaceSettings,
  /** The attachment rule that holds, and whether it is the workspace's or the person's own. */
  filesAndLinks: strictRecord({ value: FilesAndLinks, source: z.enum(['workspace', 'you']) }).nullable(),
});
export type WorkspaceSettingsResponse = z.infer<typeof WorkspaceSettingsResponse>;
