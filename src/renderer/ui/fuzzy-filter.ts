import Fuse from 'fuse.js/basic';

/** The items whose text is like the query, best first; all of them, in their order, without a query. */
export function fuzzyFilter<Item>(items: readonly Item[], query: string, textOf: (item: Item) => string): Item[] {
  const wanted = query.trim();
  if (!wanted) return [...items];
  const fuse = new Fuse(items, {
    keys: [{ name: 'text', weight: 1, getFn: textOf }],
    threshold: 0.4,
    ignoreLocation: true,
    minMatchCharLength: 1,
  });
  return fuse.search(wanted).map(({ item }) => item);
}
