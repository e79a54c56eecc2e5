/*
 * Builds the graph in three passes: a node and an empty edge list for each file, then the links,
 * resolved and put into the list of the file they lead to, then all lists joined. Edges thus come
 * out grouped by target, in the order of the sorted nodes. Pauses in each pass let other work run.
 */
import {
  classifyFile,
  documentBasename,
  indexingWikiLinkTargets,
  resolveWikiLink,
  type GraphData,
  type GraphEdge,
  type GraphNode,
} from '@corvelane/protocol';
import { longAnswer } from '@corvelane/protocol/util/long-answer';
import { finishInTurns, turns, type Entry } from '@corvelane/storage';

const compareText = (a: string, b: string): number => (a < b ? -1 : Number(a > b));

function graphNode({ path, size }: Entry): GraphNode {
  const title = documentBasename(path);
  const kind = classifyFile(path);
  return kind === 'markdown' ? { path, title, size } : { path, title, fileType: kind, size };
}

interface LinkRow {
  rowid: number;
  fromPath: string;
  target: string;
}

/** The files and the links between them. A link may lead to any file, an image included. */
export async function pageGraph(
  files: readonly Entry[],
  /** The next links behind a row, those of one page together. */
  linksAfter: (rowid: number) => readonly LinkRow[],
): Promise<GraphData> {
  const othersWait = turns();
  const nodes: GraphNode[] = [];
  const edgesTo = new Map<string, GraphEdge[]>();
  for (const file of files.toSorted((a, b) => compareText(a.path, b.path))) {
    nodes.push(graphNode(file));
    edgesTo.set(file.path, []);
    const pause = othersWait();
    if (pause) await pause;
  }
  const targets = await finishInTurns(indexingWikiLinkTargets(edgesTo.keys()));
  await othersWait();
  // The last row id is the cursor, and an empty answer ends the loop.
  for (let links = linksAfter(0); links.length > 0; links = linksAfter(links.at(-1)!.rowid)) {
    for (const { fromPath: from, target } of links) {
      const to = edgesTo.has(from) ? resolveWikiLink(target, targets, from) : undefined;
      // Dropped here are links from unlisted files, links that lead nowhere and those of a page to
      // itself.
      const edges = to === undefined || to === from ? undefined : edgesTo.get(to);
      // As the links of one page come together, a look at the last edge finds repeats: a→b, a→c,
      // a→b gives a→b once.
      if (edges && edges.at(-1)?.from !== from) edges.push({ from, to: to! });
    }
    await othersWait();
  }
  const edges: GraphEdge[] = [];
  for (const some of edgesTo.values()) {
    for (const edge of some) edges.push(edge);
    const pause = othersWait();
    if (pause) await pause;
  }
  return longAnswer({ nodes, edges });
}
