import type { EngineClient, TreeNode } from '@corvelane/protocol';

/** All nodes of a tree, each before what it holds. */
export const nodesIn = (tree: readonly TreeNode[]): TreeNode[] =>
  tree.flatMap((node) => [node, ...nodesIn(node.children ?? [])]);

export function nodeAt(tree: readonly TreeNode[], path: string): TreeNode | undefined {
  for (const node of tree) {
    const found = node.path === path ? node : nodeAt(node.children ?? [], path);
    if (found) return found;
  }
  return undefined;
}

/** What belongs to the team, and then what belongs to the person. */
export async function machineryTree(engine: Pick<EngineClient, 'workspace.tree'>): Promise<TreeNode[]> {
  const [team, user] = await Promise.all([
    engine['workspace.tree']({ namespace: 'team' }),
    engine['workspace.tree']({ namespace: 'user' }),
  ]);
  return [...team.tree, ...user.tree];
}
