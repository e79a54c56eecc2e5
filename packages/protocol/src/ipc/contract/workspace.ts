import { TreeNamespace, TreeNode } from '../../model/paths/tree.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Nothing } from './fields.ts';
import { MaybeFailedPages } from '../shared-fields.ts';

export const workspaceMethods = {
  /** The first request of every window, so that one of another version is refused instead of half served. */
  'workspace.open': method(
    record({ path: z.string(), protocolVersion: z.number() }),
    record({
      workspaceId: z.string(),
      name: z.string(),
      /** Pages whose links were left behind by moves that the engine finished when it started. */
      ...MaybeFailedPages,
      /** An unreadable history was set aside here. */
      setAsideHistoryPath: z.string().optional(),
    }),
  ),
  /** All files went at one stroke, and the person says that they were deleted. */
  'workspace.confirmEmptied': method(Nothing, Nothing),
  /** Without a namespace, the tree of the content. */
  'workspace.tree': method(record({ namespace: TreeNamespace.optional() }), record({ tree: z.array(TreeNode) })),
};
