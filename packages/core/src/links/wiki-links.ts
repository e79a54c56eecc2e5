import {
  DOCUMENT_EXT_RE,
  documentBasename,
  indexWikiLinkTargets,
  resolveWikiLink,
  slugify,
  splitWikiTarget,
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
  let counted = 0;
  for (const found of text.matchAll(WIKI_LINK)) {
    const target = found[1]!.trim();
    if (!target) continue;
    for (; counted < found.index; counted += 1) if (text[counted] === '\n') line += 1;
    const alias = found[2] === undefined ? {} : { alias: found[2].trim() };
    links.push({ target, ...alias, line, start: found.index, end: found.index + found[0].length });
  }
  return links;
}

/** What a move of documents does to the wiki links that lead to them. Made once for all pages. */
export interface LinkMoves {
  /** Old path to new. */
  moves: ReadonlyMap<string, string>;
  /** Old path to the shortest link text that reaches the new one. */
  targets: ReadonlyMap<string, string>;
  /** All documents before and after the move. */
  prePaths: WikiLinkTargets;
  postPaths: WikiLinkTargets;
}

export function planMoves(moves: ReadonlyMap<string, string>, prePaths: readonly string[]): LinkMoves {
  const postPaths = indexWikiLinkTargets(prePaths.map((path) => moves.get(path) ?? path));
  const targets = new Map(Array.from(moves, ([from, to]) => [from, shortestTarget(to, postPaths)]));
  return { moves, targets, prePaths: indexWikiLinkTargets(prePaths), postPaths };
}

function shortestTarget(path: string, { byBasename, byPath }: WikiLinkTargets): string {
  const onlyOne = (found?: readonly string[]): boolean => !found?.some((other) => other !== path);
  const name = documentBasename(path);
  if (onlyOne(byBasename.get(slugify(name)))) return name;
  const qualified = path.replace(DOCUMENT_EXT_RE, '');
  return onlyOne(byPath.get(slugify(qualified))) ? qualified : path;
}

/** Points the links to moved documents at their new places, where they would no longer lead there. */
export function rewriteLinksForMoves(text: string, plan: LinkMoves): Rewrite {
  if (plan.moves.size === 0) return { markdown: text, rewrites: 0 };
  const changes = extractWikiLinks(text).flatMap(({ target, alias, start, end }) => {
    const from = resolveWikiLink(target, plan.prePaths);
    const to = from === undefined ? undefined : plan.moves.get(from);
    if (from === undefined || to === undefined || resolveWikiLink(target, plan.postPaths) === to) return [];
    const renamed = (plan.targets.get(from) ?? documentBasename(to)) + endOf(target);
    return { start, end, text: alias ? `[[${renamed}|${alias}]]` : `[[${renamed}]]` };
  });
  return splice(text, changes);
}

/** What follows the document's name: its heading or block, and the backslash that parts an alias inside a table. */
function endOf(target: string): string {
  const { page, fragment } = splitWikiTarget(target);
  return /(?<![\s\\])[\s\\]*$/.exec(page)![0] + fragment;
}
