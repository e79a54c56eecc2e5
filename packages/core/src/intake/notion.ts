// Notion ends every exported name with the page's id, and repeats a page's title as its first heading.
import { fileExtension, isPagePath, pageBasename } from '@corvelane/protocol';

/** The table of a database that holds all of its rows has a word behind the id. */
const NOTION_ID = /\s+[0-9a-f]{32}(?=(?:_all)?$)/i;

function splitName(name: string): { stem: string; extension: string } {
  const extension = fileExtension(name);
  return { stem: name.slice(0, name.length - extension.length), extension };
}

export function stripNotionId(name: string): string {
  const { stem, extension } = splitName(name);
  return stem.replace(NOTION_ID, '').trimEnd() + extension;
}

const stripNotionIds = (path: string): string => path.split('/').map(stripNotionId).join('/');

/**
 * Where each exported file goes once the ids are gone. Pages may share a title, and only the ids told them apart: the
 * later ones get a number, and so does the folder that belongs to each.
 */
export function notionPlaces(names: readonly string[]): Map<string, string> {
  const given = new Set(names.map((name) => `/${name}`.toLowerCase()));
  const stems = new Map<string, string>();
  const taken = new Set<string>();
  const placeIn = (folder: string, name: string): string => {
    const { stem, extension } = splitName(name);
    if (!NOTION_ID.test(stem)) return name;
    const bare = stripNotionId(stem) || 'Untitled';
    const known = stems.get(`${folder}/${stem}`);
    if (known !== undefined) return known + extension;
    const isTaken = (wanted: string): boolean =>
      taken.has(`${folder}/${wanted}`.toLowerCase()) || given.has(`${folder}/${wanted}${extension}`.toLowerCase());
    let free = bare;
    for (let number = 2; isTaken(free); number++) free = `${bare} ${number}`;
    taken.add(`${folder}/${free}`.toLowerCase());
    stems.set(`${folder}/${stem}`, free);
    return free + extension;
  };
  return new Map(
    names.toSorted().map((name) => {
      let folder = '';
      const segments = name.split('/').map((segment) => {
        const place = placeIn(folder, segment);
        folder += `/${segment}`;
        return place;
      });
      return [name, segments.join('/')];
    }),
  );
}

// Names keep their own brackets, in labels behind a backslash.
const LINK = /(!?)\[((?:\\.|[^[\]\\])*)\]\(((?:\([^()\s]*\)|[^()\s]){0,2000})\)/g;
const LEADS_ELSEWHERE = /^(?:[a-z][a-z0-9+.-]*:|#|\/)/i;
const NOT_IN_WIKI_LINKS = /[#^|[\]]/;

/** What a link of an exported page leads to now. */
export interface NotionTarget {
  /** From the page. */
  path: string;
  /** What a wiki link to it says. */
  title: string;
}

const unknownTarget = (path: string): NotionTarget => {
  const place = stripNotionIds(path);
  return { path: place, title: pageBasename(place) };
};

/** Turns links between exported pages into wiki links, and leads the others to where the files now are. */
function rewriteNotionLinks(text: string, find: (path: string) => NotionTarget | undefined = unknownTarget): string {
  return text.replace(LINK, (whole, image: string, label: string, target: string) => {
    if (LEADS_ELSEWHERE.test(target)) return whole;
    const old = decoded(target);
    const { path, title } = find(old) ?? unknownTarget(old);
    if (image || !isPagePath(path) || NOT_IN_WIKI_LINKS.test(title)) return `${image}[${label}](${linkTarget(path)})`;
    const said = label.replaceAll(/\\(.)/g, '$1').replaceAll(/[[\]]/g, '');
    return said === '' || said === title ? `[[${title}]]` : `[[${title}|${said}]]`;
  });
}

function decoded(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    return target;
  }
}

/** A link ends at a space or a bracket, and a path at a "#", so those stay encoded. */
const linkTarget = (path: string): string =>
  path.replace(/[\s()<>%#]/g, (character) =>
    /[()]/.test(character) ? `%${character.charCodeAt(0).toString(16)}` : encodeURIComponent(character),
  );

export function notionBodyToPage(
  text: string,
  title: string,
  find?: (path: string) => NotionTarget | undefined,
): string {
  const lines = text.split('\n');
  const first = lines.findIndex((line) => line.trim() !== '');
  const heading = lines[first]?.startsWith('# ') ? stripNotionId(lines[first].slice(2).trim()) : null;
  const body = heading === title ? lines.slice(first + 1).join('\n') : text;
  return rewriteNotionLinks(body, find).trimStart();
}
