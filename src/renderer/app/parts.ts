import { inject, type InjectionToken, type Provider, type ProviderToken, type Type } from '@angular/core';
import { PLUGINS_IN_PAGE } from '../page/plugins-in-page.ts';
import { PLUGINS_IN_PANEL } from '../panel/plugins-in-panel.ts';
import { PLUGINS_IN_CHAT } from '../parts/chat/composer/plugins-in-chat.ts';
import { PLUGINS_IN_TREE } from '../parts/files/plugins-in-tree.ts';
import { PluginService } from '../parts/plugins/plugin-service.ts';
import { SyncConnectService } from '../parts/sync/sync-connect-service.ts';
import { InboxService } from '../parts/work/inbox-service.ts';
import { PLUGIN_COMMANDS } from './commands/command-registry.ts';
import { INBOX_COUNT } from './frame/inbox-count.ts';
import { PLUGINS_IN_FRAME } from './frame/plugins-in-frame.ts';
import type { UiStateService } from './navigation/ui-state-service.ts';
import { CLOUD_OFFERS } from './sync/cloud-offers.ts';

// What the window has around its screens, one line each. Each is loaded when it is first wanted.

type Load<Loaded = Type<unknown>> = () => Promise<Loaded>;

export type Part = 'sidebar' | 'rightPanel' | 'syncStatus' | 'onboarding';

/** Components without inputs, which fill the place that they are given. */
export const parts: Readonly<Record<Part, Load>> = {
  sidebar: () => import('../sidebar/sidebar.ts').then((m) => m.SidebarComponent),
  rightPanel: () => import('../panel/right-panel.ts').then((m) => m.RightPanelComponent),
  syncStatus: () => import('../parts/sync/sync-status.ts').then((m) => m.SyncStatusComponent),
  /** Ends with its output `finished`. */
  onboarding: () => import('../onboarding/onboarding.ts').then((m) => m.OnboardingComponent),
};

interface Overlay {
  wanted: (ui: UiStateService) => boolean;
  load: Load;
}

/** Dialogs over every screen. From the first time on, each shows and hides itself. */
export const overlays: readonly Overlay[] = [
  {
    wanted: (ui) => ui.paletteOpen(),
    load: () => import('./palette/command-palette.ts').then((m) => m.CommandPaletteComponent),
  },
  {
    wanted: (ui) => ui.searchOpen(),
    load: () => import('../search/global-search.ts').then((m) => m.GlobalSearchComponent),
  },
  {
    wanted: (ui) => ui.moveRequest() !== null,
    load: () => import('../sidebar/move/move-to-dialog.ts').then((m) => m.MoveToDialogComponent),
  },
];

/** Services that work without being asked, created in this order once the window is drawn. */
export const watchers: readonly Load<ProviderToken<unknown>>[] = [
  () => import('./settings/synced-settings-service.ts').then((m) => m.SyncedSettingsService),
  () => import('../parts/sync/personal-sync-service.ts').then((m) => m.PersonalSyncService),
  () => import('../parts/connectors/connectors-to-account.ts').then((m) => m.ConnectorsToAccountMover),
  () => import('../parts/installs/account-offers-service.ts').then((m) => m.AccountOffersService),
];

/** Writes what an earlier window could not. */
export const loadKeptDrawings = () => import('../parts/canvas/save-kept-drawings.ts');

const place = <Filled>(token: InjectionToken<Filled>, service: ProviderToken<Filled>): Provider => ({
  provide: token,
  useExisting: service,
});

/** What fills the frame's own places: the inbox's count, and what plugins add. */
export const additions: Provider[] = [
  { provide: INBOX_COUNT, useFactory: () => inject(InboxService).count },
  place(CLOUD_OFFERS, SyncConnectService),
  { provide: PLUGIN_COMMANDS, useFactory: () => inject(PluginService).commands },
  place(PLUGINS_IN_FRAME, PluginService),
  place(PLUGINS_IN_PAGE, PluginService),
  place(PLUGINS_IN_PANEL, PluginService),
  place(PLUGINS_IN_TREE, PluginService),
  place(PLUGINS_IN_CHAT, PluginService),
];
