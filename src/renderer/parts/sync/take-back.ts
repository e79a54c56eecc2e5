import type { CloudWorkspacesBridge } from '@corvelane/shared/bridge/workspaces';
import type { EngineService } from '../../app/engine/engine-service.ts';
import { cloudOutcomeSentence } from '../../app/sync/cloud-refusals.ts';

/**
 * Deletes a cloud workspace that was made for this folder, when the person did not want it after all. Connecting may
 * have failed late, with the folder already bound to it: then it stays. Answers what was wrong, or null.
 */
export async function takeBack(
  workspaceId: string,
  engine: Pick<EngineService, 'cloudStatus'>,
  cloud: Pick<CloudWorkspacesBridge, 'deleteWorkspace'>,
): Promise<string | null> {
  if ((await engine.cloudStatus()).workspaceId === workspaceId) return null;
  const problem = await cloud.deleteWorkspace(workspaceId);
  return problem && cloudOutcomeSentence(problem);
}
