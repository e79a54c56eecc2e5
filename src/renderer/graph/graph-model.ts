import type { GraphData, GraphNode } from '@corvelane/protocol';
import { fileDisplayName, fileKindColor, type FileKind } from '../ui/format/files.ts';

/** A file, drawn as a dot. Dots are known by their places in the list. */
export interface GraphDot {
  path: string;
  label: string;
  fileType: FileKind | undefined;
  size: number;
  /** How many links begin or end here. */
  degree: number;
  radius: number;
  /** A colour, or a reference to one of the theme's; a plain page has none. */
  tint: string | undefined;
}

export type GraphLink = readonly [from: number, to: number];

export interface GraphModel {
  dots: readonly GraphDot[];
  links: readonly GraphLink[];
  neighbours: readonly ReadonlySet<number>[];
}

export const NO_GRAPH: GraphModel = { dots: [], links: [], neighbours: [] };

const radiusOf = (degree: number): number => 5 + Math.min(9, 1.5 * degree);

export function graphModel({ nodes, edges }: GraphData, tintOf: (path: string) => string | undefined): GraphModel {
  const places = new Map(nodes.map(({ path }, place) => [path, place]));
  const links = edges.flatMap(({ from, to }): GraphLink[] => {
    const [start, end] = [places.get(from), places.get(to)];
    return start === undefined || end === undefined ? [] : [[start, end]];
  });
  const neighbours = nodes.map(() => new Set<number>());
  const degrees = nodes.map(() => 0);
  for (const [from, to] of links) {
    neighbours[from]!.add(to);
    neighbours[to]!.add(from);
    degrees[from]!++;
    degrees[to]!++;
  }
  const dotOf = ({ path, title, fileType, size }: GraphNode, place: number): GraphDot => ({
    path,
    label: fileDisplayName(title, fileType),
    fileType,
    size,
    degree: degrees[place]!,
    radius: radiusOf(degrees[place]!),
    tint: tintOf(path) ?? fileKindColor(fileType),
  });
  return { dots: nodes.map(dotOf), links, neighbours };
}
