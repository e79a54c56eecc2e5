// The editor's panes and their tabs, as they are restored when a workspace opens.
import { strictRecord, z } from '../../util/schema.ts';

/**
 * Strict: an unknown key makes the tab invalid instead of being dropped.
 */
export const EditorWorkspaceTabSetting = strictRecord({ path: z.string().min(1), pinned: z.boolean() });
export type EditorWorkspaceTabSetting = z.infer<typeof EditorWorkspaceTabSetting>;

/** One pane; its weight is its share of the width. */
export const EditorWorkspaceIslandSetting = strictRecord({
  id: z.string().min(1),
  tabs: z.array(EditorWorkspaceTabSetting),
  activePath: z.string().min(1),
  weight: z.number().positive(),
});
export type EditorWorkspaceIslandSetting = z.infer<typeof EditorWorkspaceIslandSetting>;

/**
 * The field schemas judge each island alone; rules that span islands, or the list and the active
 * id, are checked here.
 */
export const EditorWorkspaceSetting = strictRecord({
  version: z.literal(1),
  islands: z.array(EditorWorkspaceIslandSetting),
  activeIslandId: z.string().min(1).nullable(),
}).superRefine(({ islands, activeIslandId }, context) => {
  const seen = new Set<string>();
  // The index lets the issue point at the repeated island, not the first one: two islands with id
  // `a` give the path islands.1.id, and a third would add islands.2.id.
  for (const [index, { id }] of islands.entries()) {
    if (seen.has(id)) {
      context.addIssue({ code: 'custom', path: ['islands', index, 'id'], message: 'Island ids must be unique' });
    }
    seen.add(id);
  }
  // Since the field is nullable and otherwise any non-empty string, an id left behind after the
  // last island closed would pass without this check.
  if (islands.length === 0 && activeIslandId !== null) {
    const message = 'An empty workspace cannot have an active island';
    context.addIssue({ code: 'custom', path: ['activeIslandId'], message });
  }
});
export type EditorWorkspaceSetting = z.infer<typeof EditorWorkspaceSetting>;
