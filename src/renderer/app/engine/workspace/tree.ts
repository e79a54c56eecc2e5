import { computed, signal } from '@angular/core';
import { cvlAssetUrl, type EngineClient, folderName, indexWikiLinkTargets, type TreeNode } from '@corvelane/protocol';
import { isKnown, knownPaths, scopeAt } from './known-paths.ts';
import { shownInOrder } from '../connection/reads.ts';
import { assetUrl, linkTargetFor, resolveLink, resolveRelativeFile, resolveRelativePage } from './links.ts';

export type WorkspaceTree = ReturnType<typeof workspaceTree>;

/** The workspace's files as last read, and every question about paths that they answer without a request. */
export function workspaceTree(client: EngineClient) {
  const tree = signal<TreeNode[]>([]);
  const known = computed(() => knownPaths(tree()));
  const linkTargets = computed(() => indexWikiLinkTargets(known().documents));
  const folders = computed(() => known().scopes.filter(({ kind }) => kind === 'directory'));
  const scopeNode = (path: string) => scopeAt(known().scopes, path);
  const read = async (namespace?: 'team') => (await client['workspace.tree']({ namespace })).tree;

  return {
    tree: tree.asReadonly(),
    refreshTree: shownInOrder(
      () => read(),
      (answer) => tree.set(answer),
    ),

    pageList: computed(() => [...known().pages]),
    fileList: computed(() => [...known().files.values()]),
    documentList: computed(() => known().documents),
    scopeTree: computed(() => known().scopes),
    folderTree: computed(() => folders().map(({ path, depth }) => ({ path, depth }))),
    folderList: computed(() => folders().map(({ path }) => path)),
    scopeNode,
    spaceName: (path: string): string => scopeNode(path)?.name ?? folderName(path),
    pathInWorkspace: (path: string): boolean => isKnown(known(), path),

    resolveLink: (target: string, from?: string) => resolveLink(target, known(), linkTargets(), from),
    linkTargetFor: (path: string, name: string, from: string) =>
      linkTargetFor(path, name, known(), linkTargets(), from),
    resolveRelativePage: (fromPage: string, href: string) => resolveRelativePage(fromPage, href, known()),
    resolveRelativeFile: (fromPage: string, href: string) => resolveRelativeFile(fromPage, href, known()),
    assetUrl: (fromPage: string, href: string) => assetUrl(fromPage, href, known()),
    fileUrl: cvlAssetUrl,

    /** As they are now; what the screens show stays as it is. */
    allPagePaths: async (): Promise<string[]> => [...knownPaths(await read()).pages],
    existingTeamPath: async (candidates: readonly string[]): Promise<string | null> => {
      const paths = new Set(allPaths(await read('team')));
      return candidates.find((path) => paths.has(path)) ?? null;
    },
  };
}

const allPaths = (nodes: readonly TreeNode[]): string[] =>
  nodes.flatMap(({ path, children }) => [path, ...allPaths(children ?? [])]);
