import { record, z } from '../../util/schema.ts';
import { WorkspaceFileType } from './file-kinds.ts';

const FileType = z.enum([...WorkspaceFileType.options, 'canvas']);

/** Which of the three trees a listing covers. */
export const TreeNamespace = z.enum(['content', 'team', 'user']);
export type TreeNamespace = z.infer<typeof TreeNamespace>;

export const TreeNode = record({
  /** Without ".md" for a page. */
  name: z.string(),
  path: z.string(),
  kind: z.enum(['page', 'directory', 'file']),
  fileType: FileType.optional(),
  icon: z.string().optional(),
  mtimeMs: z.number().optional(),
  get children(): z.ZodOptional<z.ZodArray<typeof TreeNode>> {
    return z.array(TreeNode).optional();
  },
});
export type TreeNode = z.infer<typeof TreeNode>;

export const GraphNode = record({
  path: z.string(),
  title: z.string(),
  fileType: FileType.optional(),
  size: z.number(),
});
export type GraphNode = z.infer<typeof GraphNode>;

export const GraphEdge = record({ from: z.string(), to: z.string() });
export type GraphEdge = z.infer<typeof GraphEdge>;

/** The content files and the wiki links between them. */
export const GraphData = record({ nodes: z.array(GraphNode), edges: z.array(GraphEdge) });
export type GraphData = z.infer<typeof GraphData>;

export const TrashEntry = record({
  id: z.string(),
  originalPath: z.string(),
  deletedAt: z.string(),
  deletedBy: z.string().optional(),
  kind: z.enum(['page', 'file', 'folder']).optional(),
  /** Whether this device still has a copy, or the cloud must be asked for it. */
  held: z.enum(['device', 'cloud']),
});
export type TrashEntry = z.infer<typeof TrashEntry>;
