// What the links of a page lead to, answered from the paths that the window knows.
import {
  cvlAssetUrl,
  documentBasename,
  resolveWikiLink,
  slugify,
  withoutPageExtension,
  type WikiLinkTargets,
} from '@corvelane/protocol';
import type { KnownPaths } from './known-paths.ts';

const lastSegment = (path: string): string => path.slice(path.lastIndexOf('/') + 1);

/** The first of the shortest paths. */
const shortest = (paths: readonly string[]): string | null =>
  paths.reduce<string | null>((best, path) => (best === null || path.length < best.length ? path : best), null);

/** What a person typed, or a wiki link names: a path, or a document or file by its name. */
export function resolveLink(typed: string, { pages, files }: KnownPaths, documents: WikiLinkTargets): string | null {
  const target = typed.trim();
  if (!target) return null;
  if (pages.has(target) || files.has(target)) return target;
  return resolveWikiLink(target, documents) ?? fileNamed(slugify(documentBasename(target)), [...files.keys()]);
}

function fileNamed(slug: string, files: readonly string[]): string | null {
  if (!slug) return null;
  const withoutExtension = (name: string): string => name.replace(/\.[^.]*$/, '');
  return (
    shortest(files.filter((path) => slugify(lastSegment(path)) === slug)) ??
    shortest(files.filter((path) => slugify(withoutExtension(lastSegment(path))) === slug))
  );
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
  const named = Array.from(files.keys()).filter((file) => lastSegment(file).toLowerCase() === name.toLowerCase());
  return cvlAssetUrl(shortest(named) ?? path);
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
