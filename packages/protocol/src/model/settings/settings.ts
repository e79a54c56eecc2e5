// The workspace's settings: one JSON document in its hidden folder, complete with defaults once read.
import { record, z } from '../../util/schema.ts';
import { ANY_HOST } from '../network/approved-domains.ts';
import { EditorWorkspaceSetting } from './editor-layout.ts';
import { TemplateId, TemplateInstallRecord } from '../plugins/installed-templates.ts';
import { PluginFolderName } from '../plugins/plugin-ids.ts';
import {
  AssistantSettings,
  AttachmentLocation,
  DEFAULT_TRASH_BEHAVIOUR,
  EditorFontSize,
  EditorLineWidth,
  ThemeMode,
  TrashBehaviour,
  UNSET_ASSISTANT_SETTINGS,
} from './preferences.ts';
import { ThemeFolderName } from '../plugins/themes.ts';

type Completed<Section extends z.ZodObject> = z.ZodType<z.output<Section>, Partial<z.input<Section>>>;

/** Fills in a section's absent fields. The fields carry no defaults of their own, so that a patch stays partial. */
function completed<Section extends z.ZodObject>(section: Section, defaults: Partial<z.output<Section>>) {
  const fields: z.ZodObject = section;
  const filled = fields.partial().transform((given): Record<string, unknown> => ({ ...defaults, ...given }));
  return filled.pipe(fields) as unknown as Completed<Section>;
}

/** The same for a section that the document may lack altogether. */
export function withDefaults<Section extends z.ZodObject>(section: Section, defaults: Partial<z.output<Section>>) {
  return completed(section, defaults).prefault({});
}

const TextList = z.array(z.string());
const mapOf = <Value extends z.ZodType>(value: Value) => z.record(z.string(), value);

export const ProfileSettings = record({ name: z.string(), role: z.string(), email: z.string() });
export type ProfileSettings = z.infer<typeof ProfileSettings>;

export const AiSettings = record({
  /** A model reference, or nothing for the application's own default. */
  defaultModel: z.string(),
  /** The hosts that agents and artifacts may read from. */
  approvedDomains: TextList,
  disabledProviders: TextList,
  /** The models offered from each provider; a provider without an entry offers the catalog's default models. */
  enabledModels: mapOf(TextList),
});
export type AiSettings = z.infer<typeof AiSettings>;

/** Both by the artifact's path. */
export const ArtifactSettings = record({
  /** Workspace folders that the artifact may use beyond its own. */
  grants: mapOf(TextList),
  localAddresses: mapOf(TextList),
});
export type ArtifactSettings = z.infer<typeof ArtifactSettings>;

/** What the account holds and this workspace has already offered to install. */
export const AccountOffers = record({
  askedPlugins: z.array(PluginFolderName),
  askedThemes: z.array(ThemeFolderName),
});
export type AccountOffers = z.infer<typeof AccountOffers>;

export const InstalledTemplates = z.record(TemplateId, TemplateInstallRecord);
export type InstalledTemplates = z.infer<typeof InstalledTemplates>;

export const AgentSettings = record({ assistant: completed(AssistantSettings, UNSET_ASSISTANT_SETTINGS) });
export type AgentSettings = z.infer<typeof AgentSettings>;

export const PluginSettings = record({
  /** Each plugin's monthly cap on AI spending; a plugin without an entry has the default cap. */
  monthlyBudgetUsd: mapOf(z.number().min(0)),
});
export type PluginSettings = z.infer<typeof PluginSettings>;

export const FileSettings = record({
  attachmentLocation: AttachmentLocation,
  attachmentPath: z.string(),
  deleteBehaviour: TrashBehaviour,
});
export type FileSettings = z.infer<typeof FileSettings>;

export const UiSettings = record({
  sidebarWidth: z.int().min(1),
  sidebarFolderLines: z.boolean(),
  rightPanelWidth: z.int().min(1),
  lastOpenPage: z.string().optional(),
  lastChatAgentId: z.string().optional(),
  lastChatModelRef: z.string().optional(),
  language: z.string(),
  favorites: TextList,
  recentPages: TextList,
  recentCommands: TextList,
  sortOrder: z.enum(['name-asc', 'name-desc', 'newest', 'oldest']),
  theme: ThemeMode,
  /** Applies only while `theme` does not follow the system. */
  activeTheme: z.string(),
  /** The person's own values of theme variables, by theme and variable. */
  themeVars: mapOf(mapOf(z.string())),
  editorFontSize: EditorFontSize,
  editorLineWidth: EditorLineWidth,
  tasksView: z.enum(['board', 'list', 'recurring', 'projects', 'schedule']),
  editorLineNumbers: z.boolean(),
  editorFoldHeadings: z.boolean(),
  editorFoldLists: z.boolean(),
  editorAutoPairBrackets: z.boolean(),
  editorSpellcheck: z.boolean(),
  editorWorkspace: EditorWorkspaceSetting.optional(),
});
export type UiSettings = z.infer<typeof UiSettings>;

const SETTINGS_SCHEMA_VERSION = 2;

export const WorkspaceSettingsFile = record({
  schemaVersion: z.literal(SETTINGS_SCHEMA_VERSION).default(SETTINGS_SCHEMA_VERSION),
  profile: withDefaults(ProfileSettings, { name: '', role: '', email: '' }),
  ai: withDefaults(AiSettings, {
    defaultModel: '',
    approvedDomains: [ANY_HOST],
    disabledProviders: [],
    enabledModels: {},
  }),
  artifacts: withDefaults(ArtifactSettings, { grants: {}, localAddresses: {} }),
  account: withDefaults(AccountOffers, { askedPlugins: [], askedThemes: [] }),
  templates: InstalledTemplates.default({}),
  agents: withDefaults(AgentSettings, { assistant: UNSET_ASSISTANT_SETTINGS }),
  plugins: withDefaults(PluginSettings, { monthlyBudgetUsd: {} }),
  files: withDefaults(FileSettings, {
    attachmentLocation: 'subfolder',
    attachmentPath: 'attachments',
    deleteBehaviour: DEFAULT_TRASH_BEHAVIOUR,
  }),
  ui: withDefaults(UiSettings, {
    sidebarWidth: 256,
    sidebarFolderLines: false,
    rightPanelWidth: 480,
    language: 'en',
    favorites: [],
    recentPages: [],
    recentCommands: [],
    sortOrder: 'name-asc',
    theme: 'light',
    activeTheme: 'daylight',
    themeVars: {},
    editorFontSize: 16,
    editorLineWidth: 'normal',
    tasksView: 'board',
    editorLineNumbers: false,
    editorFoldHeadings: true,
    editorFoldLists: true,
    editorAutoPairBrackets: true,
    editorSpellcheck: false,
  }),
});
export type WorkspaceSettingsFile = z.infer<typeof WorkspaceSettingsFile>;

/** Each given field replaces the stored field whole, each given template record the stored one of its id. */
export const WorkspaceSettingsPatch = record({
  profile: ProfileSettings.partial(),
  ai: AiSettings.partial(),
  artifacts: ArtifactSettings.partial(),
  account: AccountOffers.partial(),
  templates: InstalledTemplates,
  agents: AgentSettings.partial(),
  plugins: PluginSettings.partial(),
  files: FileSettings.partial(),
  ui: UiSettings.partial(),
}).partial();
export type WorkspaceSettingsPatch = z.infer<typeof WorkspaceSettingsPatch>;

export const UserName = z.string().trim().min(1).max(100);
export type UserName = z.infer<typeof UserName>;
export const UserRole = z.string().trim().max(100);
export type UserRole = z.infer<typeof UserRole>;
