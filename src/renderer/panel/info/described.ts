import {
  documentBasename,
  folderName,
  folderOfPage,
  folderPagePath,
  isCanvasPath,
  isPagePath,
  isTeamPath,
  type TreeNode,
} from '@corvelane/protocol';
import { nodeAt } from '../../parts/files/content-kind.ts';

/** What the info panel tells about a path. */
export interface Described {
  path: string;
  kind: 'page' | 'canvas' | 'folder' | 'file';
  name: string;
  /** The document with the facts: itself, or the own page of a folder that has one. */
  infoPath: string | null;
  /** The folder for whose agents notes can be written here. */
  notesFolder: string | null;
  /** How much a folder holds beside its own page. */
  itemCount: number;
  mtimeMs?: number;
}

export function describe(path: string, tree: readonly TreeNode[]): Described {
  const node = nodeAt(tree, path);
  const described = { path, name: documentBasename(path), infoPath: path, notesFolder: null, itemCount: 0 };
  if (isCanvasPath(path)) {
    return { ...described, kind: 'canvas', ...(node?.mtimeMs !== undefined && { mtimeMs: node.mtimeMs }) };
  }
  if (isPagePath(path)) {
    return { ...described, kind: 'page', notesFolder: (!isTeamPath(path) && folderOfPage(path)) || null };
  }
  if (node && node.kind !== 'directory') return { ...described, kind: 'file', infoPath: null };
  const ownPage = folderPagePath(path);
  return {
    ...described,
    kind: 'folder',
    name: folderName(path),
    infoPath: nodeAt(tree, ownPage) ? ownPage : null,
    notesFolder: isTeamPath(path) ? null : path,
    itemCount: (node?.children ?? []).filter((child) => child.path !== ownPage).length,
  };
}
