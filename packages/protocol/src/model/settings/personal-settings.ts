// The settings that follow a person to every device signed in to their account.
import { mergeFields } from '../../util/merge-fields.ts';
import { removable } from '../../util/removable.ts';
import { Instant, record, strictRecord, z } from '../../util/schema.ts';
import { InstallSource } from '../plugins/install-sources.ts';
import { PackageFingerprint, PluginDisplayName, PluginFolderName } from '../plugins/plugin-ids.ts';
import { AssistantSettings, EditorFontSize, EditorLineWidth, FilesAndLinks, ThemeMode } from './preferences.ts';
import { ThemeFolderName, ThemeManifest, ThemeVariableName } from '../plugins/themes.ts';

const Text = z.string().min(1);
const TextList = z.array(Text);

export const AccountPlugin = strictRecord({
  name: PluginDisplayName,
  source: InstallSource,
  fingerprint: PackageFingerprint,
});
export type AccountPlugin = z.infer<typeof AccountPlugin>;

export const AccountTheme = strictRecord({ label: ThemeManifest.shape.label, source: InstallSource });
export type AccountTheme = z.infer<typeof AccountTheme>;

const PLAIN_FIELDS = {
  theme: ThemeMode,
  activeTheme: Text,
  editorFontSize: EditorFontSize,
  editorLineWidth: EditorLineWidth,
  editorLineNumbers: z.boolean(),
  editorFoldHeadings: z.boolean(),
  editorFoldLists: z.boolean(),
  editorAutoPairBrackets: z.boolean(),
  editorSpellcheck: z.boolean(),
  filesAndLinks: FilesAndLinks,
  aiDefaultModel: z.string(),
  aiDisabledProviders: TextList,
};

/** Entries are only ever set. Where nothing else is said, the keys are ids of cloud workspaces. */
const LASTING_MAPS = {
  favorites: z.record(Text, TextList),
  assistants: z.record(Text, AssistantSettings),
  /** By workspace and host; false takes an approval back, which no older list can undo. */
  approvedHosts: z.record(Text, z.boolean()),
  /** When the person last opened a page written by an agent, by workspace and page id. */
  readMarks: z.record(Text, Instant),
  /** By workspace and plugin, the monthly cap in US dollars. */
  pluginCaps: z.record(Text, z.record(Text, z.number().min(0))),
  /** By theme; an empty map clears the theme's overrides. */
  themeVars: z.record(ThemeFolderName, z.record(ThemeVariableName, Text)),
};

const MAPS_WITH_REMOVALS = {
  plugins: z.record(PluginFolderName, AccountPlugin),
  themes: z.record(ThemeFolderName, AccountTheme),
  /** By provider, the models that the person makes available. */
  aiModels: z.record(Text, TextList),
};

export const MERGED_PER_KEY = [...Object.keys(LASTING_MAPS), ...Object.keys(MAPS_WITH_REMOVALS)];

/** The synced fields alone. */
export const SettingsWithoutVersion = record({ ...PLAIN_FIELDS, ...LASTING_MAPS, ...MAPS_WITH_REMOVALS }).partial();
export type SettingsWithoutVersion = z.infer<typeof SettingsWithoutVersion>;

export const PersonalSettings = strictRecord({ schemaVersion: z.literal(1), ...SettingsWithoutVersion.shape });
export type PersonalSettings = z.infer<typeof PersonalSettings>;

/** Where the account holds no personal settings yet. */
export const EMPTY_PERSONAL_SETTINGS: Readonly<PersonalSettings> = { schemaVersion: 1 };

export const PersonalSettingsChanges = strictRecord({
  ...SettingsWithoutVersion.shape,
  plugins: removable(MAPS_WITH_REMOVALS.plugins),
  themes: removable(MAPS_WITH_REMOVALS.themes),
  aiModels: removable(MAPS_WITH_REMOVALS.aiModels),
});
export type PersonalSettingsChanges = z.infer<typeof PersonalSettingsChanges>;

export const PersonalSettingsPatchRequest = strictRecord({ version: z.literal(1), changes: PersonalSettingsChanges });
export type PersonalSettingsPatchRequest = z.infer<typeof PersonalSettingsPatchRequest>;

/** Revision 0 means that the account holds no personal settings yet. */
export const PersonalSettingsResponse = record({ revision: z.int().min(0), settings: PersonalSettings });
export type PersonalSettingsResponse = z.infer<typeof PersonalSettingsResponse>;

/** Applies changes to the document. */
export const mergePersonalSettings = (document: PersonalSettings, changes: PersonalSettingsChanges): PersonalSettings =>
  PersonalSettings.parse(mergeFields(document, changes, 'apply', MERGED_PER_KEY));

/** Combines changes that were not sent yet with newer ones, which win. */
export const mergePersonalSettingsChanges = (
  older: PersonalSettingsChanges,
  newer: PersonalSettingsChanges,
): PersonalSettingsChanges => PersonalSettingsChanges.parse(mergeFields(older, newer, 'keep', MERGED_PER_KEY));

export const syncedFieldsOf = (document: PersonalSettings): SettingsWithoutVersion =>
  SettingsWithoutVersion.parse(document);

export const approvedHostKey = (workspaceId: string, host: string): string => `${workspaceId}/${host}`;

/** The hosts approved in a cloud workspace, or null when the account holds no word on that workspace. */
export function approvedHostsOf(
  approvedHosts: Readonly<Record<string, boolean>> | undefined,
  workspaceId: string,
): string[] | null {
  const prefix = approvedHostKey(workspaceId, '');
  const entries = Object.entries(approvedHosts ?? {}).filter(([key]) => key.startsWith(prefix));
  if (entries.length === 0) return null;
  return entries
    .filter(([, approved]) => approved)
    .map(([key]) => key.slice(prefix.length))
    .toSorted();
}
