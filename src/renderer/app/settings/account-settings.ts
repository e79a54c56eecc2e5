// The settings that follow the person to other devices, in the account's form and in the workspace's.
import {
  ownEntry,
  sameValue,
  type UiSettings,
  type WorkspaceSettingsFile,
  type WorkspaceSettingsPatch,
} from '@corvelane/protocol';
import {
  approvedHostsOf,
  type PersonalSettings,
  PersonalSettingsChanges,
} from '@corvelane/protocol/model/settings/personal-settings';

const SAME_IN_BOTH = [
  'theme',
  'activeTheme',
  'editorFontSize',
  'editorLineWidth',
  'editorLineNumbers',
  'editorFoldHeadings',
  'editorFoldLists',
  'editorAutoPairBrackets',
  'editorSpellcheck',
] as const satisfies (keyof UiSettings & keyof PersonalSettings)[];

const sharedFieldsOf = (settings: Partial<Pick<UiSettings, (typeof SAME_IN_BOTH)[number]>>): object =>
  Object.fromEntries(SAME_IN_BOTH.filter((field) => field in settings).map((field) => [field, settings[field]]));

/** Nothing where the account would not take it: the workspace's own file is more tolerant. */
export function accountFormOf(
  { favorites, ...ui }: Partial<UiSettings>,
  workspaceId: string,
  more: PersonalSettingsChanges = {},
): PersonalSettingsChanges {
  const form = {
    ...sharedFieldsOf(ui),
    ...more,
    ...(favorites && workspaceId && { favorites: { [workspaceId]: favorites } }),
  };
  return PersonalSettingsChanges.safeParse(form).data ?? {};
}

/** What the account's settings change in this workspace. */
export function workspaceFormOf(
  account: PersonalSettings,
  held: WorkspaceSettingsFile,
  workspaceId: string,
): WorkspaceSettingsPatch {
  const hosts = workspaceId ? approvedHostsOf(account.approvedHosts, workspaceId) : null;
  const sameHosts = sameValue(hosts, held.ai.approvedDomains.toSorted());
  return changesOnly(held, {
    ui: {
      ...sharedFieldsOf(account),
      favorites: ownEntry(account.favorites ?? {}, workspaceId),
      themeVars: themeVarsOver(held.ui.themeVars, account.themeVars ?? {}),
    },
    ai: {
      defaultModel: account.aiDefaultModel,
      disabledProviders: account.aiDisabledProviders,
      enabledModels: account.aiModels,
      approvedDomains: sameHosts ? undefined : (hosts ?? undefined),
    },
    plugins: { monthlyBudgetUsd: ownEntry(account.pluginCaps ?? {}, workspaceId) },
  });
}

type ThemeVars = UiSettings['themeVars'];

/** A theme without variables is one whose last override was cleared. */
const themeVarsOver = (held: ThemeVars, account: ThemeVars): ThemeVars =>
  Object.fromEntries(Object.entries({ ...held, ...account }).filter(([, vars]) => Object.keys(vars).length > 0));

type Sections = Record<string, Record<string, unknown>>;

function changesOnly(held: WorkspaceSettingsFile, sections: Sections): WorkspaceSettingsPatch {
  const changed = Object.entries(sections).map(([name, fields]) => {
    const now = held[name as keyof WorkspaceSettingsFile] as Record<string, unknown>;
    const different = Object.entries(fields).filter(
      ([key, value]) => value !== undefined && !sameValue(value, now[key]),
    );
    return [name, Object.fromEntries(different)] as const;
  });
  return Object.fromEntries(changed.filter(([, fields]) => Object.keys(fields).length > 0));
}
