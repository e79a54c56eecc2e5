import { classifyFile, compareNames, folderPagePath, pageBasename, schemeOf, type TreeNode } from '@corvelane/protocol';
import type { Entry, FileStore } from '@corvelane/storage';

type ListedEntry = Pick<Entry, 'path' | 'kind' | 'mtimeMs'>;

/** The folders, pages and files below a path, as windows show them. Of a file whose time is known only the name is read. */
export async function buildTree(
  files: FileStore,
  start = '',
  knownTimes: ReadonlyMap<string, number> = new Map(),
): Promise<TreeNode[]> {
  return assemble(await files.outline(start, knownTimes), start);
}

/** Grouping by folder first means that no folder is searched twice. */
export const assemble = (entries: readonly ListedEntry[], prefix: string): TreeNode[] =>
  assembleFrom(
    Map.groupBy(entries, ({ path }) => parentKeyOf(path)),
    prefix,
  );

/** A folder's path with its slash, or the root of the path's scheme. */
const parentKeyOf = (path: string): string => path.slice(0, path.lastIndexOf('/') + 1) || schemeOf(path);

function assembleFrom(groups: ReadonlyMap<string, readonly ListedEntry[]>, prefix: string): TreeNode[] {
  const nodes = (groups.get(prefix) ?? []).map((entry): TreeNode => {
    const { path, mtimeMs } = entry;
    const name = path.slice(prefix.length);
    if (entry.kind === 'directory') {
      return { name, path, kind: 'directory', mtimeMs, children: assembleFrom(groups, `${path}/`) };
    }
    const fileType = classifyFile(path);
    if (fileType === 'markdown') return { name: pageBasename(path), path, kind: 'page', mtimeMs };
    return { name, path, kind: 'file', fileType, mtimeMs };
  });
  return nodes.sort((a, b) => foldersFirst(a, b) || compareNames(a.name, b.name));
}

const foldersFirst = (a: TreeNode, b: TreeNode): number =>
  Number(b.kind === 'directory') - Number(a.kind === 'directory');

/** Puts each page's icon on its node; a folder shows the icon of its own page. */
export function applyTreeIcons(nodes: readonly TreeNode[], icons: ReadonlyMap<string, string>): void {
  for (const node of nodes) {
    const icon = node.kind === 'file' ? undefined : icons.get(iconPage(node));
    if (icon !== undefined) node.icon = icon;
    applyTreeIcons(node.children ?? [], icons);
  }
}

const iconPage = ({ kind, path }: TreeNode): string => (kind === 'directory' ? folderPagePath(path) : path);
