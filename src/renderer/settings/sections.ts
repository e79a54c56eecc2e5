import type { Type } from '@angular/core';
import { SETTINGS_SECTIONS, type SettingsSectionId } from '@corvelane/protocol/model/settings/settings-sections';

interface Section {
  icon: string;
  /** Nothing for one that is a page of its own. */
  load?: () => Promise<Type<unknown>>;
}

// One line each, loaded when it is first shown.
const SECTIONS: Readonly<Record<SettingsSectionId, Section>> = {
  account: {
    icon: 'lucideCircleUser',
    load: () => import('./account/account.ts').then((m) => m.AccountSettingsComponent),
  },
  appearance: {
    icon: 'lucideContrast',
    load: () => import('./appearance/appearance.ts').then((m) => m.AppearanceSettings),
  },
  providers: {
    icon: 'lucideSparkles',
    load: () => import('./providers/providers.ts').then((m) => m.ProvidersSettings),
  },
  integrations: { icon: 'lucideBlocks' },
  plugins: { icon: 'lucidePuzzle', load: () => import('./plugins/plugins.ts').then((m) => m.PluginsSettings) },
  usage: { icon: 'lucideChartColumn', load: () => import('./usage/usage.ts').then((m) => m.UsageComponent) },
  files: { icon: 'lucideFolderTree', load: () => import('./workspace/files.ts').then((m) => m.FilesSettings) },
  storage: { icon: 'lucideDatabase', load: () => import('./workspace/storage.ts').then((m) => m.StorageSettings) },
  sync: { icon: 'lucideCloud', load: () => import('./sync/sync.ts').then((m) => m.SyncSettingsComponent) },
  search: { icon: 'lucideSearch', load: () => import('./workspace/search.ts').then((m) => m.SearchSettings) },
  import: { icon: 'lucideDownload', load: () => import('./workspace/import.ts').then((m) => m.ImportSettings) },
  workspaces: {
    icon: 'lucideFolders',
    load: () => import('./workspaces/workspaces.ts').then((m) => m.WorkspacesSettingsComponent),
  },
  shortcuts: { icon: 'lucideKeyboard', load: () => import('./app/shortcuts.ts').then((m) => m.ShortcutsSettings) },
  machine: {
    icon: 'lucideCpu',
    load: () => import('./app/machine-resources.ts').then((m) => m.MachineResourcesComponent),
  },
  privacy: { icon: 'lucideShield', load: () => import('./app/privacy.ts').then((m) => m.PrivacySettings) },
  diagnostics: {
    icon: 'lucideStethoscope',
    load: () => import('./app/diagnostics.ts').then((m) => m.DiagnosticsSettings),
  },
  about: { icon: 'lucideInfo', load: () => import('./app/about.ts').then((m) => m.AboutSettings) },
};

export const FIRST_SECTION: SettingsSectionId = 'account';

/** Nothing for a section without content here. */
export const sectionLoader = (id: SettingsSectionId) => SECTIONS[id].load;

export const sectionGroups = ['You', 'Workspace', 'App'].map((name) => ({
  name,
  sections: SETTINGS_SECTIONS.filter(({ group }) => group === name).map(({ id, label }) => ({
    id,
    label,
    icon: SECTIONS[id].icon,
  })),
}));
