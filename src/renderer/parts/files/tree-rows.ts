import {
  compareNames,
  type FileSettings,
  folderPagePath,
  isUnderFolder,
  pageBasename,
  type TreeNode,
  type UiSettings,
} from '@corvelane/protocol';

/** One line of the file tree, or of the favorites above it. */
export interface TreeRow extends Pick<TreeNode, 'name' | 'path' | 'kind'> {
  fileType: TreeNode['fileType'];
  icon: string | undefined;
  depth: number;
  collapsed: boolean;
  /** Its place among those beside it, from 1, and how many they are. */
  place: number;
  of: number;
}

type SortOrder = UiSettings['sortOrder'];
type Compare = (a: TreeNode, b: TreeNode) => number;

const ORDERS: Readonly<Record<SortOrder, Compare>> = {
  'name-asc': (a, b) => compareNames(a.name, b.name),
  'name-desc': (a, b) => compareNames(b.name, a.name),
  newest: (a, b) => (b.mtimeMs ?? 0) - (a.mtimeMs ?? 0),
  oldest: (a, b) => (a.mtimeMs ?? 0) - (b.mtimeMs ?? 0),
};

/** Folders first; what is equal keeps its order. */
export function sorted(nodes: readonly TreeNode[], order: SortOrder): TreeNode[] {
  const isFolder = ({ kind }: TreeNode): boolean => kind === 'directory';
  const compare = ORDERS[order];
  return nodes.toSorted((a, b) => Number(isFolder(b)) - Number(isFolder(a)) || compare(a, b));
}

/** The name of the folders that hold attachments, which no listing shows. */
export function attachmentFolderName({
  attachmentLocation,
  attachmentPath,
}: Pick<FileSettings, 'attachmentLocation' | 'attachmentPath'>): string | null {
  if (attachmentLocation !== 'subfolder' && attachmentLocation !== 'folder') return null;
  return attachmentPath.split('/').findLast(Boolean) ?? null;
}

/** Every level as the sidebar lists it. A folder's own page is left out: the folder's row stands for it. */
export function listedTree(nodes: readonly TreeNode[], order: SortOrder, hiddenFolder: string | null): TreeNode[] {
  const list = (level: readonly TreeNode[], ownPage: string | null): TreeNode[] =>
    sorted(
      level.filter(({ path, name, kind }) => path !== ownPage && !(kind === 'directory' && name === hiddenFolder)),
      order,
    ).map((node) => (node.children ? { ...node, children: list(node.children, folderPagePath(node.path)) } : node));
  return list(nodes, null);
}

export function visibleRows(tree: readonly TreeNode[], collapsed: ReadonlySet<string>): TreeRow[] {
  const rows: TreeRow[] = [];
  const add = (level: readonly TreeNode[], depth: number): void => {
    const of = level.length;
    let place = 0;
    for (const { name, path, kind, fileType, icon, children } of level) {
      const row = { name, path, kind, fileType, icon, depth, collapsed: collapsed.has(path), place: ++place, of };
      rows.push(row);
      if (children && !row.collapsed) add(children, depth + 1);
    }
  };
  add(tree, 0);
  return rows;
}

/** In the order in which they were chosen; a page that is gone is passed over. */
export function favoriteRows(tree: readonly TreeNode[], favorites: readonly string[]): TreeRow[] {
  const wanted = new Set(favorites);
  const pages = new Map<string, TreeNode>();
  const find = (nodes: readonly TreeNode[]): void => {
    for (const node of nodes) {
      if (node.kind === 'page' && wanted.has(node.path)) pages.set(node.path, node);
      if (node.children) find(node.children);
    }
  };
  if (wanted.size > 0) find(tree);
  return favorites
    .map((path) => pages.get(path))
    .filter((page) => page !== undefined)
    .map(({ path, kind, icon }, index, { length }) => ({
      name: pageBasename(path),
      path,
      kind,
      fileType: undefined,
      icon,
      depth: 0,
      collapsed: false,
      place: index + 1,
      of: length,
    }));
}

/** Where a new item of a folder is named: after all that the folder shows, or at the top. */
export function lastIndexWithin(rows: readonly TreeRow[], folder: string): number {
  return folder ? rows.findLastIndex(({ path }) => isUnderFolder(folder, path)) : -1;
}
