import {
  indexWikiLinkTargets,
  resolveWikiLink,
  slugsMeantBy,
  splitWikiTarget,
  wikiTargetFor,
  type WikiLinkTargets,
} from '@corvelane/protocol';
import { splice, type Rewrite } from './splice.ts';

export interface WikiLink {
  target: string;
  alias?: string;
  /** From 1. */
  line: number;
  /** Where "[[" stands, and where "]]" ends. */
  start: number;
  end: number;
}

const WIKI_LINK = /\[\[([^[\]|\n]+)(?:\|([^[\]\n]+))?\]\]/g;

export function extractWikiLinks(text: string): WikiLink[] {
  const links: WikiLink[] = [];
  let line = 1;
  let lineEnd = text.indexOf('\n');
  for (const found of text.matchAll(WIKI_LINK)) {
    const target = found[1]!.trim();
    if (!target) continue;
    for (; lineEnd >= 0 && lineEnd < found.index; lineEnd = text.indexOf('\n', lineEnd + 1)) line += 1;
    const alias = found[2] === undefined ? {} : { alias: found[2].trim() };
    links.push({ target, ...alias, line, start: found.index, end: found.index + found[0].length });
  }
  return links;
}

/** What a move of documents does to the wiki links in all pages. */
export interface LinkMoves {
  /** Old path to new. */
  moves: ReadonlyMap<string, string>;
  /** All documents before and after the move. */
  prePaths: WikiLinkTargets;
  postPaths: WikiLinkTargets;
  /** Whether a target may mean another document than before, wherever the link stands. */
  concerns(target: string): boolean;
}

/** Where the page that holds the links stood before the move, and stands now. */
export interface LinkingPage {
  fromPage: string;
  toPage: string;
}

/** A name that begins so has a slug that begins so, which tells most names apart at once. */
const PLAIN = /[a-z\d]/i;

/** `others` are documents that those which move come to stand beside. */
export function planMoves(
  moves: ReadonlyMap<string, string>,
  prePaths: readonly string[],
  others: readonly string[] = [],
): LinkMoves {
  const postPaths = indexWikiLinkTargets([...prePaths.map((path) => moves.get(path) ?? path), ...others]);
  const slugs = new Set([...moves].flat().flatMap((path) => slugsMeantBy(path)));
  const beginnings = new Set(Array.from(slugs, ([letter]) => letter));
  const mayBeginAt = (target: string, at: number): boolean => {
    const letter = target.charAt(at);
    return !PLAIN.test(letter) || beginnings.has(letter.toLowerCase());
  };
  return {
    moves,
    prePaths: indexWikiLinkTargets(prePaths),
    postPaths,
    concerns: (target) =>
      (mayBeginAt(target, 0) || mayBeginAt(target, target.lastIndexOf('/') + 1)) &&
      slugsMeantBy(target).some((slug) => slugs.has(slug)),
  };
}

/**
 * Lets every link lead to the document that it led to before the move. That may be one which stayed where it was: the page
 * with the link may have left its folder, or another document may have come to have the name.
 */
export function rewriteLinksForMoves(text: string, plan: LinkMoves, { fromPage, toPage }: LinkingPage): Rewrite {
  if (plan.moves.size === 0) return { markdown: text, rewrites: 0 };
  const changes = extractWikiLinks(text).flatMap(({ target, alias, start, end }) => {
    // Most links lead elsewhere, and what they lead to takes longer to find.
    if (fromPage === toPage && !plan.concerns(target)) return [];
    const from = resolveWikiLink(target, plan.prePaths, fromPage);
    if (from === undefined) return [];
    const to = plan.moves.get(from) ?? from;
    if (resolveWikiLink(target, plan.postPaths, toPage) === to) return [];
    const renamed = wikiTargetFor(to, plan.postPaths) + endOf(target);
    return { start, end, text: alias ? `[[${renamed}|${alias}]]` : `[[${renamed}]]` };
  });
  return splice(text, changes);
}

/** What follows the document's name: its heading or block, and the backslash that parts an alias inside a table. */
function endOf(target: string): string {
  const { page, fragment } = splitWikiTarget(target);
  return /(?<![\s\\])[\s\\]*$/.exec(page)![0] + fragment;
}
