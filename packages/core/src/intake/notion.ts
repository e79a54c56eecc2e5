// Notion ends every exported name with the page's id, and repeats a page's title as its first heading.
import { fileExtension, isPagePath, pageBasename } from '@corvelane/protocol';

export const NOTION_ID = /\s+[0-9a-f]{32}$/i;

export function stripNotionId(name: string): string {
  const extension = fileExtension(name);
  const stem = name.slice(0, name.length - extension.length);
  return stem.replace(NOTION_ID, '').trimEnd() + extension;
}

export const stripNotionIds = (path: string): string => path.split('/').map(stripNotionId).join('/');

const LINK = /(!?)\[([^[\]]*)\]\(([^)\s]*)\)/g;
const LEADS_ELSEWHERE = /^(?:[a-z][a-z0-9+.-]*:|#|\/)/i;

/** Turns links between exported pages into wiki links, and leads the others to where the files now are. */
export function rewriteNotionLinks(text: string): string {
  return text.replace(LINK, (whole, image: string, label: string, target: string) => {
    if (LEADS_ELSEWHERE.test(target)) return whole;
    const path = stripNotionIds(decoded(target));
    if (image || !isPagePath(path)) return `${image}[${label}](${linkTarget(path)})`;
    const title = pageBasename(path);
    return label === '' || label === title ? `[[${title}]]` : `[[${title}|${label}]]`;
  });
}

function decoded(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    return target;
  }
}

/** A link ends at a space or a bracket, so those stay encoded. */
const linkTarget = (path: string): string =>
  path.replace(/[\s()<>%]/g, (character) =>
    /[()]/.test(character) ? `%${character.charCodeAt(0).toString(16)}` : encodeURIComponent(character),
  );

export function notionBodyToPage(text: string, title: string): string {
  const lines = text.split('\n');
  const first = lines.findIndex((line) => line.trim() !== '');
  const heading = lines[first]?.startsWith('# ') ? stripNotionId(lines[first].slice(2).trim()) : null;
  const body = heading === title ? lines.slice(first + 1).join('\n') : text;
  return rewriteNotionLinks(body).trimStart();
}
