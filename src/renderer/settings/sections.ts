import type { Type } from '@angular/core';
import { SETTINGS_SECTIONS, type SettingsSectionId } from '@corvelane/protocol/model/settings/settings-sections';
import { AccountSettingsComponent } from './account/account.ts';
import { AboutSettings } from './app/about.ts';
import { DiagnosticsSettings } from './app/diagnostics.ts';
import { MachineResourcesComponent } from './app/machine-resources.ts';
import { PrivacySettings } from './app/privacy.ts';
import { ShortcutsSettings } from './app/shortcuts.ts';
import { AppearanceSettings } from './appearance/appearance.ts';
import { ProvidersSettings } from './providers/providers.ts';
import { FilesSettings } from './workspace/files.ts';
import { ImportSettings } from './workspace/import.ts';
import { SearchSettings } from './workspace/search.ts';
import { StorageSettings } from './workspace/storage.ts';

interface Section {
  icon: string;
  /** Nothing for one that is a page of its own. */
  content?: Type<unknown>;
}

// A section that is not here yet is not listed.
const SECTIONS: Readonly<Partial<Record<SettingsSectionId, Section>>> = {
  account: { icon: 'lucideCircleUser', content: AccountSettingsComponent },
  appearance: { icon: 'lucideContrast', content: AppearanceSettings },
  providers: { icon: 'lucideSparkles', content: ProvidersSettings },
  integrations: { icon: 'lucideBlocks' },
  files: { icon: 'lucideFolderTree', content: FilesSettings },
  storage: { icon: 'lucideDatabase', content: StorageSettings },
  search: { icon: 'lucideSearch', content: SearchSettings },
  import: { icon: 'lucideDownload', content: ImportSettings },
  shortcuts: { icon: 'lucideKeyboard', content: ShortcutsSettings },
  machine: { icon: 'lucideCpu', content: MachineResourcesComponent },
  privacy: { icon: 'lucideShield', content: PrivacySettings },
  diagnostics: { icon: 'lucideStethoscope', content: DiagnosticsSettings },
  about: { icon: 'lucideInfo', content: AboutSettings },
};

export const FIRST_SECTION: SettingsSectionId = 'account';

export const sectionContent = (id: SettingsSectionId): Type<unknown> | null => SECTIONS[id]?.content ?? null;

export const sectionGroups = ['You', 'Workspace', 'App'].map((name) => ({
  name,
  sections: SETTINGS_SECTIONS.flatMap(({ id, label, group }) => {
    const section = SECTIONS[id];
    return group === name && section ? [{ id, label, icon: section.icon }] : [];
  }),
}));
