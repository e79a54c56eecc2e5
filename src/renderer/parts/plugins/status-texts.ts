/*
 * Keeps the last text per plugin and item in one signal: a new text replaces the old, and keepOnly
 * drops those of plugins that are gone.
 */
import { signal } from '@angular/core';

/**
 * Counted in UTF-16 units, as slice does.
 */
const LONGEST = 80;

interface StatusText {
  readonly pluginId: string;
  readonly itemId: string;
  readonly text: string;
}

/** What plugins last wrote into the status bar. */
export function statusTexts() {
  const texts = signal<readonly StatusText[]>([]);
  const isOf = (pluginId: string, itemId: string) => (other: StatusText) =>
    other.pluginId === pluginId && other.itemId === itemId;
  return {
    statusText: (pluginId: string, itemId: string): string => texts().find(isOf(pluginId, itemId))?.text ?? '',
    setStatusText: (pluginId: string, itemId: string, text: string): void => {
      const isOld = isOf(pluginId, itemId);
      const fresh = { pluginId, itemId, text: text.slice(0, LONGEST) };
      texts.update((all) => [...all.filter((other) => !isOld(other)), fresh]);
    },
    keepOnly: (pluginIds: ReadonlySet<string>): void => {
      // Asked first because the filter makes a new array, which would notify the readers even if
      // nothing was dropped.
      if (texts().some(({ pluginId }) => !pluginIds.has(pluginId)))
        texts.update((all) => all.filter(({ pluginId }) => pluginIds.has(pluginId)));
    },
  };
}
