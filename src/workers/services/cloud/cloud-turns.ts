/*
 * Connects a workspace to `CloudTurns`, which runs conversation turns in the cloud, and answers
 * the decisions on checkpoints. Starting it hands over the workspace's store, thread sync, events
 * and settings, registers what must end with the workspace, and asks for a sync. Both checkpoint
 * handlers go through `decide`, which looks the change up locally before the turns settle it.
 */
import { CloudTurns } from '@corvelane/orchestration/cloud-turns/cloud-turns';
import type { CheckpointDecision, DecisionAnswer } from '@corvelane/orchestration/cloud-turns/deciding';
import { NOT_FOUND, RpcError } from '@corvelane/protocol';
import { personaById } from '../agents/find-persona.ts';
import type { Service, Workspace } from '../../workspace/workspace.ts';
import { cloudScope } from './scope.ts';

export const cloudTurns: Service<CloudTurns> = {
  start(workspace, ending) {
    const { engine, client, cloud, threadSync, threads } = workspace;
    // Read anew at each call, so a changed default model or trust setting counts without
    // restarting the service.
    const settings = async () => (await client['settings.get']({})).settings;
    const turns = new CloudTurns({
      scope: cloudScope(workspace),
      store: threads,
      threads: threadSync,
      events: engine.events,
      client,
      assistantTrusted: async () => (await settings()).agents.assistant.trusted,
      persona: (agentId) => personaById(workspace, agentId),
      workspaceModelRef: async () => (await settings()).ai.defaultModel,
    });
    ending.add('turns in the cloud', () => turns.close());
    // Before this nobody could have said which conversations have a turn.
    ending.add(
      'the rounds of conversations',
      cloud.alsoSync(() => threadSync.reconcile()),
    );
    // Asked for once the reconciling above is registered, so that the coming round can include it.
    cloud.syncSoon();
    return turns;
  },
  handlers: (workspace) => ({
    'checkpoint.apply': ({ id }) => decide(workspace, id, 'applied'),
    'checkpoint.reject': ({ id }) => decide(workspace, id, 'rejected'),
  }),
};

/** What waits for the person here may wait on their other devices as well. */
async function decide(
  { engine, cloud, cloudTurns: turns }: Workspace,
  id: string,
  status: 'applied' | 'rejected',
): Promise<DecisionAnswer> {
  // Functions rather than values, since the checkpoint may change while `proposedInCloud` is
  // awaited below.
  const decision: CheckpointDecision = {
    apply: () => engine.applyCheckpoint(id),
    reject: () => engine.rejectCheckpoint(id),
    current: () => engine.checkpoints.get(id),
    pageExists: () => engine.files.exists(engine.checkpoints.get(id)?.pagePath ?? ''),
    readOnly: () => cloud.mayOnlyRead(engine.checkpoints.get(id)?.pagePath ?? ''),
  };
  const change = decision.current();
  if (!change) throw new RpcError(`checkpoint not found: ${id}`, NOT_FOUND);
  // A change from a local turn gets the answer of `turns.decide`, which may be a refusal; one
  // proposed in the cloud gives an empty answer or throws.
  if (!(await turns.proposedInCloud(change))) return turns.decide(change, status, decision);
  const { threadId = '' } = change;
  await (status === 'applied' ? turns.applyChange(threadId, id) : turns.rejectChange(threadId, id));
  return {};
}
