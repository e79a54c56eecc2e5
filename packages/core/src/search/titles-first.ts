import { compareNames, slugify, type SearchHit } from '@corvelane/protocol';

const plain = (name: string): string => name.normalize().trim().toLowerCase();

/**
 * Somebody who types a page's name wants that page, however often others mention it: equal titles lead, first of all those
 * with the same signs, then titles that begin so, each in the order of names. The rest stays as it was ranked.
 */
export function titlesFirst<Hit extends Pick<SearchHit, 'path' | 'title'>>(hits: readonly Hit[], query: string): Hit[] {
  const wanted = slugify(query);
  if (!wanted) return [...hits];
  const {
    same = [],
    equal = [],
    beginning = [],
    other = [],
  } = Object.groupBy(hits, ({ title }) => {
    if (plain(title) === plain(query)) return 'same';
    const slug = slugify(title);
    return slug === wanted ? 'equal' : slug.startsWith(wanted) ? 'beginning' : 'other';
  });
  const inOrder = (a: Hit, b: Hit): number => compareNames(a.title, b.title) || a.path.length - b.path.length;
  return [...same.toSorted(inOrder), ...equal.toSorted(inOrder), ...beginning.toSorted(inOrder), ...other];
}
