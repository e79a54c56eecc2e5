// The pages of the settings screen, which people open from its list and agents through a card.
import { record, z } from '../../util/schema.ts';

export const SETTINGS_SECTIONS = [
  { id: 'account', label: 'Account', group: 'You' },
  { id: 'appearance', label: 'Appearance', group: 'You' },
  { id: 'providers', label: 'AI providers', group: 'Workspace' },
  { id: 'integrations', label: 'Integrations', group: 'Workspace' },
  { id: 'plugins', label: 'Plugins', group: 'Workspace' },
  { id: 'usage', label: 'Usage', group: 'Workspace' },
  { id: 'files', label: 'Files and links', group: 'Workspace' },
  { id: 'storage', label: 'Storage', group: 'Workspace' },
  { id: 'sync', label: 'Sync', group: 'Workspace' },
  { id: 'search', label: 'Search', group: 'Workspace' },
  { id: 'import', label: 'Import', group: 'Workspace' },
  { id: 'workspaces', label: 'Workspaces', group: 'App' },
  { id: 'shortcuts', label: 'Keyboard shortcuts', group: 'App' },
  { id: 'machine', label: 'Machine resources', group: 'App' },
  { id: 'privacy', label: 'Privacy', group: 'App' },
  { id: 'diagnostics', label: 'Diagnostics', group: 'App' },
  { id: 'about', label: 'About', group: 'App' },
] as const;

export const SettingsSectionId = z.enum(SETTINGS_SECTIONS.map(({ id }) => id));
export type SettingsSectionId = z.infer<typeof SettingsSectionId>;

export const settingsSectionLabel = (id: string): string =>
  SETTINGS_SECTIONS.find((section) => section.id === id)?.label ?? id;

/** The agent tool that shows the person a card opening one settings page, and its answer. */
export const SHOW_SETTINGS_TOOL = 'show_settings';
export const ShownSettings = record({ status: z.literal('shown'), section: SettingsSectionId, message: z.string() });
export type ShownSettings = z.infer<typeof ShownSettings>;
