import { InjectionToken, type Signal, signal } from '@angular/core';

export interface HeaderIconKey {
  pluginId: string;
  kind: 'view' | 'command';
  id: string;
}

/** What the enabled plugins put into the window's frame. */
interface PluginsInFrame {
  readonly paneViews: Signal<readonly { pluginId: string; viewId: string; title: string; icon: string }[]>;
  readonly header: Signal<readonly { pluginId: string; command: string; title: string; icon: string }[]>;
  readonly statusItems: Signal<readonly { pluginId: string; itemId: string; text: string; pluginName: string }[]>;
  /** Plugins that this window has stopped. */
  readonly stoppedNotices: Signal<readonly { pluginId: string; key: string; text: string }[]>;
  viewTitle(pluginId: string, viewId: string): string;
  invoke(pluginId: string, command: string): unknown;
  headerIconHidden(key: HeaderIconKey): boolean;
  setHeaderIconHidden(key: HeaderIconKey, hidden: boolean): unknown;
}

/** Whoever runs plugins provides it. */
export const PLUGINS_IN_FRAME = new InjectionToken<PluginsInFrame>('plugins in the frame', {
  factory: () => ({
    paneViews: signal([]),
    header: signal([]),
    statusItems: signal([]),
    stoppedNotices: signal([]),
    viewTitle: (_, viewId) => viewId,
    invoke: () => {},
    headerIconHidden: () => false,
    setHeaderIconHidden: () => {},
  }),
});
