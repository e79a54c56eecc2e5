const WIKI_LINK = /^\[\[([^[\]|]+)(?:\|[^[\]]*)?\]\]$/;
const URL_SCHEME = /^[a-z][a-z\d+.-]*:/i;

/** What an element's link names in the workspace; null for an address, which the whiteboard opens itself. */
export function canvasLinkTarget(link: string): string | null {
  const text = link.trim();
  const [, target] = WIKI_LINK.exec(text) ?? [];
  if (target !== undefined) return target.trim();
  return URL_SCHEME.test(text) ? null : text;
}
