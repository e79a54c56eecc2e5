import { fileExtension, isDocumentPath, nameAt, schemeOf, schemeRelative } from '@corvelane/protocol';
import { relativeLink } from '../workspace/attachments.ts';
import { splice, type Rewrite } from './splice.ts';

interface AssetLink {
  /** As written in the text. */
  rawDest: string;
  /** Of the destination alone. */
  start: number;
  end: number;
  form: 'markdown' | 'wikilink';
}

export const extractAssetLinks = (text: string): AssetLink[] =>
  [...markdownLinks(text), ...fileEmbeds(text)].toSorted((a, b) => a.start - b.start);

// From the bracket that closes the label to the end of the link. A name such as "photo (1).png" keeps its brackets.
// No path is longer than the limit, which keeps a page of unclosed links from being searched to its end for each.
const DESTINATION = /\]\(\s*<?((?:\([^()\s>]*\)|[^)\s>]){1,2000})>?(?:\s+"[^"]*")?\s*\)/dy;
const EXTERNAL = /^(?:[a-z][a-z\d+.-]*:|[#/])/i;

/** Looks for the end of a label first: a search from its start would go over a line of brackets again and again. */
function* markdownLinks(text: string): Generator<AssetLink> {
  let linkEnd = 0;
  for (let at = text.indexOf(']('); at >= 0; at = text.indexOf('](', Math.max(at + 1, linkEnd))) {
    let labelStart = at - 1;
    while (labelStart >= linkEnd && !'[]\n'.includes(text[labelStart]!)) labelStart -= 1;
    if (labelStart < linkEnd || text[labelStart] !== '[') continue;
    DESTINATION.lastIndex = at;
    const link = DESTINATION.exec(text);
    if (!link) continue;
    linkEnd = DESTINATION.lastIndex;
    const [start, end] = link.indices![1]!;
    const rawDest = link[1]!;
    if (!EXTERNAL.test(rawDest)) yield { rawDest, start, end, form: 'markdown' };
  }
}

const EMBED = /!\[\[([^[\]|\n]+)(?:\|[^[\]\n]*)?\]\]/g;

function* fileEmbeds(text: string): Generator<AssetLink> {
  if (!text.includes('![[')) return;
  for (const embed of text.matchAll(EMBED)) {
    const written = embed[1]!;
    const rawDest = written.trim();
    if (!fileExtension(rawDest) || isDocumentPath(rawDest)) continue;
    const start = embed.index + '![['.length + written.indexOf(rawDest);
    yield { rawDest, start, end: start + rawDest.length, form: 'wikilink' };
  }
}

function decoded(dest: string): string {
  if (!dest.includes('%')) return dest;
  try {
    return decodeURIComponent(dest);
  } catch {
    return dest;
  }
}

function splitHeading(dest: string): [path: string, heading: string] {
  const mark = dest.indexOf('#');
  return mark < 0 ? [dest, ''] : [dest.slice(0, mark), dest.slice(mark)];
}

const PAIRED_BRACKETS = /^(?:\([^()]*\)|[^()])*$/;

/** Escapes what would end the destination or be read as an escape. */
function encoded(path: string): string {
  const special = PAIRED_BRACKETS.test(path) ? /[ %<>#?]/g : /[ %<>()#?]/g;
  return path.replaceAll(special, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`);
}

/** The file that a destination in a page names; none when it leads out of the page's tree. */
export function resolveAssetDest(page: string, dest: string): string | undefined {
  const segments = schemeRelative(page).split('/').slice(0, -1);
  for (const segment of decoded(dest).split('/')) {
    if (segment === '..') {
      if (segments.pop() === undefined) return undefined;
    } else if (segment && segment !== '.') segments.push(segment);
  }
  return schemeOf(page) + segments.join('/');
}

interface AssetMoves {
  /** The page's path before the move, and now. */
  fromPage: string;
  toPage: string;
  /** Every moved file, old path to new. */
  moves: ReadonlyMap<string, string>;
}

/** Keeps a page's references to files right when the page or the files moved. */
export function rewriteAssetLinks(text: string, { fromPage, toPage, moves }: AssetMoves): Rewrite {
  const pageMoved = fromPage !== toPage;
  if (!pageMoved && moves.size === 0) return { markdown: text, rewrites: 0 };
  const { moved, renamed } = namesIn(moves);

  const embedded = (dest: string): string | undefined => {
    const path = decoded(dest);
    if (!path.includes('/')) return renamed.get(path.toLowerCase());
    const place = moves.get(path);
    return place === path ? undefined : place;
  };
  const linked = (dest: string): string | undefined => {
    // Where most links lead need not be found out.
    const mayHaveMoved = moved.has(nameAt(decoded(dest))) || moved.has(nameAt(decoded(splitHeading(dest)[0])));
    if (!pageMoved && !mayHaveMoved) return undefined;
    // "#" begins a heading, unless it belongs to the name of the file that moved.
    const whole = moves.has(resolveAssetDest(fromPage, dest) ?? '');
    const [path, heading] = whole ? [dest, ''] : splitHeading(dest);
    const file = resolveAssetDest(fromPage, path);
    if (file === undefined || !(pageMoved || moves.has(file))) return undefined;
    const place = moves.get(file) ?? file;
    return resolveAssetDest(toPage, path) === place ? undefined : encoded(relativeLink(toPage, place)) + heading;
  };

  const changes = extractAssetLinks(text).flatMap(({ rawDest, start, end, form }) => {
    const dest = form === 'wikilink' ? embedded(rawDest) : linked(rawDest);
    return dest === undefined || dest === rawDest ? [] : { start, end, text: dest };
  });
  return splice(text, changes);
}

interface MovedNames {
  moved: ReadonlySet<string>;
  /** An embed may name a file by its name alone, in any letter case, wherever it lies. */
  renamed: ReadonlyMap<string, string>;
}

/** One move is followed in every page. */
const known = new WeakMap<ReadonlyMap<string, string>, MovedNames>();

function namesIn(moves: ReadonlyMap<string, string>): MovedNames {
  let names = known.get(moves);
  if (!names) {
    const changes = Array.from(moves, ([from, to]) => [nameAt(from).toLowerCase(), nameAt(to)] as const);
    const renamed = new Map(changes.filter(([from, to]) => from !== to.toLowerCase()));
    known.set(moves, (names = { moved: new Set(Array.from(moves.keys(), nameAt)), renamed }));
  }
  return names;
}
