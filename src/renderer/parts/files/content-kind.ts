import { isCanvasPath, isPagePath, type TreeNode } from '@corvelane/protocol';

export type ContentKind = 'page' | 'directory' | 'canvas' | 'plugin' | 'file';

interface Known {
  /** Missing while the tree has not been read since the path came up. */
  node: TreeNode | undefined;
  /** Whether a plugin shows files like this one. */
  hasPluginView: boolean;
  /** The person wants to see what the file is made of. */
  asText: boolean;
}

/** How a pane shows a path. */
export function contentKind(path: string, { node, hasPluginView, asText }: Known): ContentKind {
  if (!asText && hasPluginView) return 'plugin';
  if (!asText && isCanvasPath(path)) return 'canvas';
  if (node) return node.kind;
  if (isPagePath(path)) return 'page';
  return /\.[^/.]+$/.test(path) ? 'file' : 'directory';
}

export function nodeAt(nodes: readonly TreeNode[], path: string): TreeNode | undefined {
  const node = nodes.find((other) => other.path === path || path.startsWith(`${other.path}/`));
  return node && node.path !== path ? nodeAt(node.children ?? [], path) : node;
}
