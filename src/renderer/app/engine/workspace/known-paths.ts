import { isDocumentPath, type TreeNode, withoutTrailingSlash } from '@corvelane/protocol';

/** A folder or document that agents can be limited to. */
interface ScopeEntry {
  path: string;
  name: string;
  depth: number;
  kind: 'directory' | 'page';
}

type TypedFile = Required<Pick<TreeNode, 'path' | 'fileType'>>;

/** Every list goes through the tree from the top, a node before its children. */
export interface KnownPaths {
  readonly pages: ReadonlySet<string>;
  readonly files: ReadonlyMap<string, TypedFile>;
  readonly documents: readonly string[];
  readonly scopes: readonly ScopeEntry[];
}

export function knownPaths(tree: readonly TreeNode[]): KnownPaths {
  const pages = new Set<string>();
  const files = new Map<string, TypedFile>();
  const documents: string[] = [];
  const scopes: ScopeEntry[] = [];
  const visit = (nodes: readonly TreeNode[], depth: number): void => {
    for (const { path, name, kind, fileType, children } of nodes) {
      const isFolder = kind === 'directory';
      if (kind === 'page') pages.add(path);
      if (kind === 'file' && fileType) files.set(path, { path, fileType });
      if (isDocumentPath(path)) documents.push(path);
      if (isFolder || isDocumentPath(path)) scopes.push({ path, name, depth, kind: isFolder ? 'directory' : 'page' });
      if (children) visit(children, depth + 1);
    }
  };
  visit(tree, 0);
  return { pages, files, documents, scopes };
}

export const isKnown = ({ pages, files, scopes }: KnownPaths, path: string): boolean =>
  pages.has(path) || files.has(path) || scopes.some((entry) => entry.kind === 'directory' && entry.path === path);

export const scopeAt = (scopes: readonly ScopeEntry[], path: string): ScopeEntry | undefined =>
  scopes.find((entry) => withoutTrailingSlash(entry.path) === withoutTrailingSlash(path));
