import {
  classifyFile,
  documentBasename,
  indexWikiLinkTargets,
  resolveWikiLink,
  type GraphData,
  type GraphEdge,
  type GraphNode,
} from '@corvelane/protocol';
import type { Entry } from '@corvelane/storage';

const compareText = (a: string, b: string): number => (a < b ? -1 : Number(a > b));

export function graphNode({ path, size }: Entry, indexedTitle: string | undefined): GraphNode {
  const title = indexedTitle ?? documentBasename(path);
  const kind = classifyFile(path);
  return kind === 'markdown' ? { path, title, size } : { path, title, fileType: kind, size };
}

/** The files and the links between them. A link may lead to any file, an image included. */
export function pageGraph(
  files: readonly Entry[],
  titles: ReadonlyMap<string, string>,
  links: readonly { fromPath: string; target: string }[],
): GraphData {
  const nodes = files
    .map((file) => graphNode(file, titles.get(file.path)))
    .toSorted((a, b) => compareText(a.path, b.path));
  const paths = new Set(nodes.map(({ path }) => path));
  const targets = indexWikiLinkTargets(paths);
  const edges = new Map<string, GraphEdge>();
  for (const { fromPath: from, target } of links) {
    const to = paths.has(from) ? resolveWikiLink(target, targets, from) : undefined;
    if (to === undefined || to === from) continue;
    const key = `${from}\n${to}`;
    if (!edges.has(key)) edges.set(key, { from, to });
  }
  return { nodes, edges: [...edges.values()].toSorted((a, b) => compareText(a.to, b.to)) };
}
