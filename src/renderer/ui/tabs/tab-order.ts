export interface TopTab {
  /** Unique within the strip. */
  value: string;
  label: string;
  icon?: string;
  /** A CSS colour for the icon. */
  iconTint?: string;
  /** A short text shown as an icon, such as an emoji. */
  iconText?: string;
  count?: number;
  pinned?: boolean;
}

/** Puts the tab with `value` right before the tab `before`, or at the end. */
export interface TabMove {
  value: string;
  before: string | null;
}

/** Where a tab dropped at the slot `raw` comes to stand: pinned tabs stay together in front. Null: where it is. */
export function slotFor(tabs: readonly TopTab[], value: string, raw: number): number | null {
  const from = tabs.findIndex((tab) => tab.value === value);
  if (from < 0) return null;
  const pinned = tabs.filter((tab) => tab.pinned).length;
  const slot = tabs[from]!.pinned ? Math.min(raw, pinned) : Math.max(raw, pinned);
  return slot === from ? null : slot;
}

/** The move one place to a side, if the neighbour there is pinned as the tab is. */
export function moveBeside(tabs: readonly TopTab[], value: string, side: 'left' | 'right'): TabMove | null {
  const from = tabs.findIndex((tab) => tab.value === value);
  const neighbour = tabs[side === 'left' ? from - 1 : from + 1];
  if (from < 0 || !neighbour || Boolean(neighbour.pinned) !== Boolean(tabs[from]!.pinned)) return null;
  return { value, before: side === 'left' ? neighbour.value : (tabs[from + 2]?.value ?? null) };
}
