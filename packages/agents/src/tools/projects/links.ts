// How a project's pages name files: by wiki links, in which a page goes without its extension and a folder ends in "/".
import { isPagePath, MD_EXTENSION, withoutPageExtension } from '@corvelane/protocol';

const LINK = /\[\[([^[\]|]*)(?:\|[^[\]]*)?\]\]/g;
const EXTENSION = /\.[a-z0-9]+$/i;

/** The workspace paths that a text's links name, in their order. */
export const linkedPaths = (text: string): string[] =>
  // A slash at the start says that the page lies outside of all folders.
  Array.from(text.matchAll(LINK), ([, target = '']) => pathOf(target.trim().replace(/^\/+/, ''))).filter(Boolean);

function pathOf(target: string): string {
  if (target.endsWith('/')) return target.slice(0, -1);
  return !target || EXTENSION.test(target) ? target : target + MD_EXTENSION;
}

/** A link that reads back as the same path. */
export function linkTo(path: string): string {
  const bare = withoutPageExtension(path);
  if (isPagePath(path)) return `[[${EXTENSION.test(bare) ? path : bare}]]`;
  return `[[${EXTENSION.test(path) ? path : `${path}/`}]]`;
}
