interface Wanted {
  pluginId: string;
  what: string;
}

/** What several plugins want, with those that do in the order in which they get it. */
export function contested(wanted: readonly Wanted[]): readonly { what: string; pluginIds: readonly string[] }[] {
  return [...Map.groupBy(wanted, ({ what }) => what)]
    .map(([what, all]) => ({ what, pluginIds: [...new Set(all.map(({ pluginId }) => pluginId))].sort() }))
    .filter(({ pluginIds }) => pluginIds.length > 1);
}
