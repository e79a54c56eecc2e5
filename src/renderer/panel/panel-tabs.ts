import type { Type } from '@angular/core';

export interface PanelTab {
  id: string;
  label: string;
  icon: string;
  load: () => Promise<Type<unknown>>;
  inputs?: Record<string, unknown>;
}

/** The panels that are always there, one line each. Their components have no inputs and fill the panel below the tabs. */
export const ALL_TABS: readonly PanelTab[] = [
  {
    id: 'chat',
    label: 'Chat',
    icon: 'lucideMessageCircle',
    load: () => import('../parts/chat/agent-panel.ts').then((m) => m.AgentPanelComponent),
  },
  {
    id: 'outline',
    label: 'Outline',
    icon: 'lucideListTree',
    load: () => import('./outline-panel.ts').then((m) => m.OutlinePanelComponent),
  },
  {
    id: 'info',
    label: 'Info',
    icon: 'lucideInfo',
    load: () => import('./info/info-panel.ts').then((m) => m.InfoPanelComponent),
  },
  {
    id: 'history',
    label: 'History',
    icon: 'lucideHistory',
    load: () => import('./history/history-panel.ts').then((m) => m.HistoryPanelComponent),
  },
];
