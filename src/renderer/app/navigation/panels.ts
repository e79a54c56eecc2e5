import { computed, type Signal, signal } from '@angular/core';
import { LEAST_RIGHT_PANEL, LEAST_SIDEBAR, panelBudget, panelLayout, panelRoom } from './panel-layout.ts';

interface StoredWidths {
  sidebarWidth: () => number;
  rightPanelWidth: () => number;
  setPanelWidths: (widths: { sidebarWidth?: number; rightPanelWidth?: number }) => void;
}

/** The right panel's tab for a view that a plugin brings. */
export const pluginPanelTabId = (pluginId: string, viewId: string): string => `plugin:${pluginId}:${viewId}`;

/** The panels at both sides of the main area, within the room that the window has for them. */
export function panels(
  settings: StoredWidths,
  viewportWidth: Signal<number>,
  paneCount: () => number,
  /** For the right panel's tab; null: for the room that it took. */
  askedFor: (tab: string | null) => void,
) {
  const sidebarCollapsed = signal(false);
  const rightPanelOpen = signal(false);
  /** "chat", "outline", "info", "history", or a plugin's tab. */
  const rightPanelTab = signal('chat');

  const room = computed(() => panelRoom(viewportWidth(), paneCount()));
  /** A small window has room for one panel beside the screen: the right one, until it is closed. */
  const sidebarShown = computed(
    () => !sidebarCollapsed() && !(rightPanelOpen() && room() < LEAST_SIDEBAR + LEAST_RIGHT_PANEL),
  );
  const layout = computed(() =>
    panelLayout({
      budget: room(),
      sidebarWidth: settings.sidebarWidth(),
      sidebarVisible: sidebarShown(),
      rightPanelWidth: settings.rightPanelWidth(),
      rightPanelVisible: rightPanelOpen(),
    }),
  );
  const sidebarMax = computed(() => Math.max(LEAST_SIDEBAR, room() - (rightPanelOpen() ? layout().rightPanel : 0)));
  const rightPanelMax = computed(() => Math.max(LEAST_RIGHT_PANEL, room() - (sidebarShown() ? layout().sidebar : 0)));

  const showSidebar = (): void => {
    sidebarCollapsed.set(false);
    if (!sidebarShown()) rightPanelOpen.set(false);
  };

  const showPanel = (tab: string): void => {
    rightPanelTab.set(tab);
    rightPanelOpen.set(true);
  };

  return {
    sidebarCollapsed,
    sidebarShown,
    showSidebar,
    toggleSidebar: (): void => (sidebarShown() ? sidebarCollapsed.set(true) : showSidebar()),
    rightPanelOpen,
    rightPanelTab,
    viewportWidth,
    panelBudget: computed(() => panelBudget(viewportWidth(), paneCount())),
    panels: layout,
    sidebarWidth: computed(() => layout().sidebar),
    rightPanelWidth: computed(() => layout().rightPanel),
    sidebarMax,
    rightPanelMax,
    setSidebarWidth: (width: number): void =>
      settings.setPanelWidths({ sidebarWidth: Math.min(sidebarMax(), Math.max(LEAST_SIDEBAR, Math.round(width))) }),
    setRightPanelWidth: (width: number): void =>
      settings.setPanelWidths({
        rightPanelWidth: Math.min(rightPanelMax(), Math.max(LEAST_RIGHT_PANEL, Math.round(width))),
      }),
    openPanel: (tab: string): void => {
      showPanel(tab);
      askedFor(tab);
    },
    /** For what comes when the person may have gone on elsewhere. */
    showPanel,
    toggleRightPanel: (): void => {
      rightPanelOpen.update((open) => !open);
      askedFor(rightPanelOpen() ? rightPanelTab() : null);
    },
  };
}
