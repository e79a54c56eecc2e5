import { InjectionToken, type Signal, signal, type Type } from '@angular/core';

/** A plugin's view that stands beside the page. */
interface PanelView {
  pluginId: string;
  viewId: string;
  title: string;
  icon: string;
}

/** What the enabled plugins put into the right panel. */
interface PluginsInPanel {
  readonly panelViews: Signal<readonly PanelView[]>;
  /** The component that shows such a view, with the inputs `pluginId` and `viewId`. */
  loadView(): Promise<Type<unknown>>;
}

/** Whoever runs plugins provides it. */
export const PLUGINS_IN_PANEL = new InjectionToken<PluginsInPanel>('plugins in the right panel', {
  factory: () => ({ panelViews: signal([]), loadView: () => Promise.reject(new Error('no plugin runs')) }),
});
