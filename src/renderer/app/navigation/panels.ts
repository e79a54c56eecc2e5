import { computed, type Signal, signal } from '@angular/core';
import { LEAST_RIGHT_PANEL, LEAST_SIDEBAR, panelBudget, panelLayout } from './panel-layout.ts';

interface StoredWidths {
  sidebarWidth: () => number;
  rightPanelWidth: () => number;
  setPanelWidths: (widths: { sidebarWidth?: number; rightPanelWidth?: number }) => void;
}

/** The right panel's tab for a view that a plugin brings. */
export const pluginPanelTabId = (pluginId: string, viewId: string): string => `plugin:${pluginId}:${viewId}`;

/** The panels at both sides of the main area, within the room that the window has for them. */
export function panels(settings: StoredWidths, viewportWidth: Signal<number>, paneCount: () => number) {
  const sidebarCollapsed = signal(false);
  const rightPanelOpen = signal(false);
  /** "chat", "outline", "info", "history", or a plugin's tab. */
  const rightPanelTab = signal('chat');

  const budget = computed(() => panelBudget(viewportWidth(), paneCount()));
  const layout = computed(() =>
    panelLayout({
      budget: budget(),
      sidebarWidth: settings.sidebarWidth(),
      sidebarVisible: !sidebarCollapsed(),
      rightPanelWidth: settings.rightPanelWidth(),
      rightPanelVisible: rightPanelOpen(),
    }),
  );
  const sidebarMax = computed(() => Math.max(LEAST_SIDEBAR, budget() - (rightPanelOpen() ? layout().rightPanel : 0)));
  const rightPanelMax = computed(() =>
    Math.max(LEAST_RIGHT_PANEL, budget() - (sidebarCollapsed() ? 0 : layout().sidebar)),
  );

  return {
    sidebarCollapsed,
    rightPanelOpen,
    rightPanelTab,
    viewportWidth,
    panelBudget: budget,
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
      rightPanelTab.set(tab);
      rightPanelOpen.set(true);
    },
    toggleRightPanel: (): void => rightPanelOpen.update((open) => !open),
  };
}
