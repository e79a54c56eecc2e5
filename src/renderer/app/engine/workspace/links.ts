// What the links of a page lead to, answered from the paths that the window knows.
import {
  cvlAssetUrl,
  documentBasename,
  nameAt,
  resolveWikiLink,
  slugify,
  wikiTargetFor,
  withoutPageExtension,
  type WikiLinkTargets,
} from '@corvelane/protocol';
import type { KnownPaths } from './known-paths.ts';

const folderOf = (path: string): string => path.slice(0, path.lastIndexOf('/') + 1);

/** The one in the page's own folder, else the first of the shortest paths. */
const nearest = (paths: readonly string[], from = ''): string | null =>
  paths.find((path) => folderOf(path) === folderOf(from)) ??
  paths.reduce<string | null>((best, path) => (best === null || path.length < best.length ? path : best), null);

/** What a person typed, or a wiki link in the page `from` names: a path, or a document or file by its name. */
export function resolveLink(
  typed: string,
  { pages, files }: KnownPaths,
  documents: WikiLinkTargets,
  from?: string,
): string | null {
  const target = typed.trim();
  if (!target) return null;
  if (pages.has(target) || files.has(target)) return target;
  const slug = slugify(documentBasename(target));
  return resolveWikiLink(target, documents, from) ?? fileNamed(slug, [...files.keys()], from);
}

function fileNamed(slug: string, files: readonly string[], from?: string): string | null {
  if (!slug) return null;
  const withoutExtension = (name: string): string => name.replace(/\.[^.]*$/, '');
  const named = (nameOf: (path: string) => string) => files.filter((path) => slugify(nameOf(path)) === slug);
  return (
    nearest(named(nameAt), from) ??
    nearest(
      named((path) => withoutExtension(nameAt(path))),
      from,
    )
  );
}

/** What to write in a link to a document: its name, unless that leads elsewhere from the page `from`. */
export function linkTargetFor(
  path: string,
  name: string,
  known: KnownPaths,
  documents: WikiLinkTargets,
  from: string,
): string {
  return resolveLink(name, known, documents, from) === path ? name : wikiTargetFor(path, documents);
}

export function resolveRelativePage(fromPage: string, href: string, { pages }: KnownPaths): string | null {
  const path = resolved(fromPage, decoded(href));
  if (pages.has(path)) return path;
  const bare = withoutPageExtension(path);
  return Array.from(pages).find((page) => withoutPageExtension(page) === bare) ?? null;
}

export function resolveRelativeFile(fromPage: string, href: string, { files }: KnownPaths): string | null {
  const path = resolved(fromPage, decoded(href));
  return files.has(path) ? path : null;
}

/** A bare name also finds a file that lies elsewhere. */
export function assetUrl(fromPage: string, href: string, { files }: KnownPaths): string {
  const name = decoded(href);
  const path = resolved(fromPage, name);
  if (name.includes('/') || files.has(path)) return cvlAssetUrl(path);
  const named = Array.from(files.keys()).filter((file) => nameAt(file).toLowerCase() === name.toLowerCase());
  return cvlAssetUrl(nearest(named, fromPage) ?? path);
}

function decoded(href: string): string {
  try {
    return decodeURIComponent(href);
  } catch {
    // A stray percent sign is part of the name.
    return href;
  }
}

function resolved(fromPage: string, href: string): string {
  const segments = href.startsWith('/') ? [] : fromPage.split('/').slice(0, -1);
  for (const segment of href.split('/')) {
    if (segment === '..') segments.pop();
    else if (segment && segment !== '.') segments.push(segment);
  }
  return segments.join('/');
}
