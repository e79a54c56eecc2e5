import {
  indexingWikiLinkTargets,
  namesakesOf,
  resolveWikiLink,
  splitWikiTarget,
  wikiTargetFor,
  type Namesakes,
  type WikiLinkTargets,
} from '@corvelane/protocol';
import { finishInTurns } from '@corvelane/storage';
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

/** In order; without the links whose target is not wanted. */
export function extractWikiLinks(text: string, isWanted: (target: string) => boolean = Boolean): WikiLink[] {
  const links: WikiLink[] = [];
  let line = 1;
  let lineEnd = text.indexOf('\n');
  for (const found of text.matchAll(WIKI_LINK)) {
    const target = found[1]!.trim();
    if (!target || !isWanted(target)) continue;
    for (; lineEnd >= 0 && lineEnd < found.index; lineEnd = text.indexOf('\n', lineEnd + 1)) line += 1;
    const alias = found[2] === undefined ? {} : { alias: found[2].trim() };
    links.push({ target, ...alias, line, start: found.index, end: found.index + found[0].length });
  }
  return links;
}

/** Documents before and after a move. */
interface BothTimes {
  before: WikiLinkTargets;
  after: WikiLinkTargets;
}

/** What a move of documents does to the wiki links in all pages. */
interface LinkMoves {
  /** Old path to new. */
  moves: ReadonlyMap<string, string>;
  /** What has the name of a document that moves, before or after: links to anything else keep their meaning. */
  concerned: Namesakes;
  documents: BothTimes;
  /** For the links of a page that leaves its folder. */
  allDocuments: BothTimes;
}

/** Where the page that holds the links stood before the move, and stands now. */
interface LinkingPage {
  fromPage: string;
  toPage: string;
}

const folderOf = (path: string): string => path.slice(0, path.lastIndexOf('/') + 1);

/** `others` are documents that those which move come to stand beside. */
export async function planMoves(
  moves: ReadonlyMap<string, string>,
  prePaths: readonly string[],
  others: readonly string[] = [],
): Promise<LinkMoves> {
  const postPaths = [...prePaths.map((path) => moves.get(path) ?? path), ...others];
  const concerned = namesakesOf([...moves].flat());
  const among = async (isWanted?: (path: string) => boolean): Promise<BothTimes> => ({
    before: await finishInTurns(indexingWikiLinkTargets(prePaths, isWanted)),
    after: await finishInTurns(indexingWikiLinkTargets(postPaths, isWanted)),
  });
  const documents = await among(concerned.hasDocument);
  const anyLeaves = Array.from(moves).some(([from, to]) => folderOf(from) !== folderOf(to));
  return { moves, concerned, documents, allDocuments: anyLeaves ? await among() : documents };
}

/**
 * Lets every link lead to the document that it led to before the move. That may be one which stayed where it was: the page
 * with the link may have left its folder, or another document may have come to have the name.
 */
export function rewriteLinksForMoves(text: string, plan: LinkMoves, { fromPage, toPage }: LinkingPage): Rewrite {
  if (plan.moves.size === 0) return { markdown: text, rewrites: 0 };
  const hasLeft = folderOf(fromPage) !== folderOf(toPage);
  const { before, after } = hasLeft ? plan.allDocuments : plan.documents;
  const links = extractWikiLinks(text, hasLeft ? undefined : plan.concerned.hasTarget);
  const changes = links.flatMap(({ target, alias, start, end }) => {
    const from = resolveWikiLink(target, before, fromPage);
    if (from === undefined) return [];
    const to = plan.moves.get(from) ?? from;
    if (resolveWikiLink(target, after, toPage) === to) return [];
    const renamed = wikiTargetFor(to, after) + endOf(target);
    return { start, end, text: alias ? `[[${renamed}|${alias}]]` : `[[${renamed}]]` };
  });
  return splice(text, changes);
}

/** What follows the document's name: its heading or block, and the backslash that parts an alias inside a table. */
function endOf(target: string): string {
  const { page, fragment } = splitWikiTarget(target);
  return /(?<![\s\\])[\s\\]*$/.exec(page)![0] + fragment;
}
