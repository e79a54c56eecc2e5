/*
 * Holds the list of hidden icons in a signal that readHiddenIcons fills through the bridge. A
 * change goes into the signal first and to the bridge second, so the header reacts at once, and it
 * is taken back if the bridge call fails.
 */
import { signal } from '@angular/core';
import { type PluginHeaderIconRef, sameHeaderIcon } from '@corvelane/protocol/model/plugins/plugin-header-icons';
import type { PluginsBridge } from '@corvelane/shared/bridge/plugins';
import type { Toasts } from '../../app/engine/toasts.ts';

/** Which of the plugins' icons the person took out of the header. */
export function headerIcons(bridge: PluginsBridge, toast: Toasts) {
  /** Null until it was read; no icon is shown before, so that none comes and goes. */
  const hiddenIcons = signal<readonly PluginHeaderIconRef[] | null>(null);
  // Taking the icon out before adding it keeps at most one entry for it, however often it is
  // hidden.
  const put = (icon: PluginHeaderIconRef, hidden: boolean): void =>
    hiddenIcons.update((icons) => [
      ...(icons ?? []).filter((other) => !sameHeaderIcon(other, icon)),
      ...(hidden ? [icon] : []),
    ]);
  const headerIconHidden = (icon: PluginHeaderIconRef): boolean =>
    hiddenIcons()?.some((other) => sameHeaderIcon(other, icon)) ?? true;

  return {
    headerIconHidden,
    readHiddenIcons: async (): Promise<void> => {
      // A failed read counts as nothing hidden; leaving null would keep the icons out of sight.
      const { refs } = await bridge.pluginHiddenHeaderIcons().catch((error: unknown) => {
        console.warn('Which icons of plugins are hidden could not be read', error);
        return { refs: [] };
      });
      hiddenIcons.set(refs);
    },
    setHeaderIconHidden: async (icon: PluginHeaderIconRef, hidden: boolean): Promise<void> => {
      if (headerIconHidden(icon) === hidden) return;
      put(icon, hidden);
      try {
        await bridge.pluginSetHeaderIconHidden(icon, hidden);
      } catch {
        put(icon, !hidden);
        toast.error('That icon could not be hidden on this computer.');
      }
    },
  };
}
