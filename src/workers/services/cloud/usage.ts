/*
 * Asks the cloud for a workspace's usage from the start of a spend window up to now, and reads the
 * answer through the WorkspaceUsage schema. Without a current cloud scope the answer is null and
 * no request goes out.
 */
import { windowRange } from '@corvelane/agents/spend/window';
import type { SpendWindow } from '@corvelane/protocol';
import { WorkspaceUsage } from '@corvelane/protocol/model/cloud/ai-usage';
import { inCloud } from '@corvelane/storage/cloud/scope';
import type { Workspace } from '../../workspace/workspace.ts';
import { cloudScope } from './scope.ts';

/** What the workspace's use of AI in the cloud cost, by the cloud's own account. */
export async function cloudUsage(workspace: Workspace, window: SpendWindow): Promise<WorkspaceUsage | null> {
  const scope = cloudScope(workspace);
  const current = scope.current();
  if (!current) return null;
  // Read once, so that the window's start and the end of the range come from the same instant.
  const now = new Date();
  const { first } = windowRange(window, now);
  const range = new URLSearchParams({ from: first.toISOString(), to: now.toISOString() });
  const path = `/api/workspaces/${current.workspaceId}/usage?${range.toString()}`;
  return inCloud(() => scope.request(path, { method: 'GET' }, WorkspaceUsage));
}
