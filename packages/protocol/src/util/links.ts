// Wiki links name a document loosely: by title or path, whatever its letter case, accents and punctuation.
import { documentBasename } from './names.ts';

export const DOCUMENT_EXT_RE = /\.(md|excalidraw)$/i;

const SEPARATORS = /[^a-z0-9\u0400-\u04ff\u0590-\u05ff\u4e00-\u9fff]+/u;

/** The form in which two names are compared. */
export const slugify = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .split(SEPARATORS)
    .filter(Boolean)
    .join('-');

/** Parts a link's target from its heading ("#") or block ("^"), whose mark stays with the fragment. */
export function splitWikiTarget(target: string): { page: string; fragment: string } {
  const mark = target.search(/[#^]/);
  return mark < 0 ? { page: target, fragment: '' } : { page: target.slice(0, mark), fragment: target.slice(mark) };
}

/** Documents by the slug of their name and of their path. Build it once to resolve many targets. */
export interface WikiLinkTargets {
  readonly byBasename: ReadonlyMap<string, readonly string[]>;
  readonly byPath: ReadonlyMap<string, readonly string[]>;
}

export function indexWikiLinkTargets(documentPaths: Iterable<string>): WikiLinkTargets {
  const paths = [...documentPaths];
  return {
    byBasename: Map.groupBy(paths, (path) => slugify(documentBasename(path))),
    byPath: Map.groupBy(paths, (path) => slugify(path.replace(DOCUMENT_EXT_RE, ''))),
  };
}

/** The one document that a target names: the shortest path that matches, then the first in order. */
export function resolveWikiLink(target: string, documents: Iterable<string> | WikiLinkTargets): string | undefined {
  const { page } = splitWikiTarget(target);
  const extension = DOCUMENT_EXT_RE.exec(page)?.[0].toLowerCase() ?? '';
  const bare = page.slice(0, page.length - extension.length);
  const slug = slugify(bare);
  if (!slug) return undefined;
  const { byPath, byBasename } = 'byPath' in documents ? documents : indexWikiLinkTargets(documents);
  return (bare.includes('/') ? byPath : byBasename)
    .get(slug)
    ?.filter((path) => path.toLowerCase().endsWith(extension))
    .reduce<string | undefined>(
      (best, path) => (best === undefined || comesBefore(path, best) ? path : best),
      undefined,
    );
}

const comesBefore = (a: string, b: string): boolean => (a.length === b.length ? a < b : a.length < b.length);
