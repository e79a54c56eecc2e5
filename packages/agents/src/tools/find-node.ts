import type { TreeNode } from '@corvelane/protocol';

/** The node of a path in a workspace tree. */
export function findNode(tree: readonly TreeNode[], path: string): TreeNode | undefined {
  for (const node of tree) {
    const found = node.path === path ? node : findNode(node.children ?? [], path);
    if (found) return found;
  }
  return undefined;
}
