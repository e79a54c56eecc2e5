import Fuse from 'fuse.js/basic';

/**
 * The items whose texts are like the query, best first; all of them, in their order, without a query. Of several texts
 * the first counts for more.
 */
export function fuzzyFilter<Item>(
  items: readonly Item[],
  query: string,
  ...texts: readonly ((item: Item) => string)[]
): Item[] {
  const wanted = query.trim();
  if (!wanted) return [...items];
  const fuse = new Fuse(items, {
    keys: texts.map((getFn, place) => ({ name: `${place}`, weight: place === 0 ? 2 : 1, getFn })),
    threshold: 0.4,
    ignoreLocation: true,
    minMatchCharLength: 1,
  });
  return fuse.search(wanted).map(({ item }) => item);
}
